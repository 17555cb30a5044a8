import { z } from 'zod'

/**
 * The kinds of connection to a model provider. The order is fixed: lists of kinds are shown in it.
 * `tesselwick` is our own platform.
 *
 * A new kind joins here and with its row in `provider-metadata.ts`. That is all for a provider that
 * speaks as OpenAI's chat completions do. One that differs says so in `main/providers`, each time in
 * one place: where its API lies (`proxy/addresses.ts`), which headers carry its key (`proxy/headers.ts`),
 * how its models are listed (`model-lists/list-readers.ts`) and driven (`clients/adapters.ts`, or
 * `clients/client-maker.ts` for a way of its own), and how a key is checked (`configurations/verify-key.ts`).
 * A sign-in registers its connections in `configurations/account-configurations.ts`. Then the kind gets
 * a line in `provider-kinds.fixture.ts`, which tries it from the key to a reply.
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
