import { z } from 'zod'

/**
 * The kinds of connection to a model provider. The order is fixed: lists of kinds are shown in it.
 * `tesselwick` is our own platform.
 */
export const AIProviderTypeSchema = z.enum([
  'tesselwick',
  'chatgpt-account',
  'claude-account',
  'grok-account',
  'anthropic',
  'openai',
  'google',
  'openrouter',
  'x-ai',
  'vercel',
  'opencode-go',
  'opencode-zen',
  'minimax',
  'z-ai',
  'groq',
  'cerebras',
  'deepinfra',
  'together',
  'fireworks',
  'ollama',
  'lmstudio',
  'jan',
  'localai',
  'openai-compatible',
])
export type AIProviderType = z.infer<typeof AIProviderTypeSchema>
