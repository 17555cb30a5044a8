import { z } from 'zod'
import { AIProviderTypeSchema, type AIProviderType } from './provider-type.ts'

export const ProviderTagsSchema = z.enum(['imageGeneration', 'recommended', 'webSearch'])
export const ProviderQuirksSchema = z.object({
  /** Whether a tool result may hold pictures and files beside text. */
  supportsMultipartToolResults: z.boolean().default(false),
})

/** What a kind of provider is called, where it lives and what it takes. */
export const ProviderMetadataSchema = z.object({
  type: AIProviderTypeSchema,
  name: z.string(),
  description: z.string(),
  url: z.string(),
  api: z.object({
    /** Empty where a person must give one. One on "http://localhost" marks a local server. */
    defaultBaseURL: z.string(),
    keyFormat: z.string().optional(),
    keyURL: z.string().optional(),
  }),
  canAddManually: z.boolean().default(true),
  requiresAPIKey: z.boolean().default(true),
  quirks: ProviderQuirksSchema.prefault({}),
  tags: z.array(ProviderTagsSchema).default([]),
})
export type ProviderMetadata = z.infer<typeof ProviderMetadataSchema>

type Row = Omit<z.input<typeof ProviderMetadataSchema>, 'type'>
const multipart = { supportsMultipartToolResults: true }
const signIn = { canAddManually: false, requiresAPIKey: false }

const ROWS: Record<AIProviderType, Row> = {
  tesselwick: {
    name: 'Tesselwick',
    description: 'The models that come with a Tesselwick account',
    url: '',
    api: { defaultBaseURL: '' },
    tags: ['imageGeneration', 'recommended', 'webSearch'],
    ...signIn,
  },
  'chatgpt-account': {
    name: 'ChatGPT',
    description: 'Use your ChatGPT plan',
    url: 'https://chatgpt.com',
    api: { defaultBaseURL: 'https://api.openai.com' },
    quirks: multipart,
    tags: ['webSearch'],
    ...signIn,
  },
  'claude-account': {
    name: 'Claude',
    description: 'Use your Claude plan',
    url: 'https://claude.ai',
    api: { defaultBaseURL: '' },
    quirks: multipart,
    ...signIn,
  },
  'grok-account': {
    name: 'Grok',
    description: 'Use your Grok subscription',
    url: 'https://grok.com',
    api: { defaultBaseURL: 'https://api.x.ai/v1' },
    tags: ['imageGeneration', 'webSearch'],
    ...signIn,
  },
  anthropic: {
    name: 'Anthropic',
    description: 'Claude models',
    url: 'https://www.anthropic.com',
    api: {
      defaultBaseURL: 'https://api.anthropic.com',
      keyFormat: 'sk-ant-...',
      keyURL: 'https://console.anthropic.com/settings/keys',
    },
    quirks: multipart,
    tags: ['recommended', 'webSearch'],
  },
  openai: {
    name: 'OpenAI',
    description: 'GPT models',
    url: 'https://openai.com',
    api: { defaultBaseURL: 'https://api.openai.com', keyFormat: 'sk-...', keyURL: 'https://platform.openai.com/api-keys' },
    quirks: multipart,
    tags: ['imageGeneration', 'recommended', 'webSearch'],
  },
  google: {
    name: 'Google',
    description: 'Gemini models',
    url: 'https://ai.google.dev',
    api: {
      defaultBaseURL: 'https://generativelanguage.googleapis.com/v1beta',
      keyFormat: 'AIza...',
      keyURL: 'https://aistudio.google.com/apikey',
    },
    tags: ['imageGeneration', 'recommended', 'webSearch'],
  },
  openrouter: {
    name: 'OpenRouter',
    description: 'Models of many makers with one key',
    url: 'https://openrouter.ai',
    api: { defaultBaseURL: 'https://openrouter.ai/api', keyFormat: 'sk-or-...', keyURL: 'https://openrouter.ai/settings/keys' },
    tags: ['imageGeneration', 'recommended', 'webSearch'],
  },
  'x-ai': {
    name: 'xAI',
    description: 'Grok models',
    url: 'https://x.ai',
    api: { defaultBaseURL: 'https://api.x.ai/v1', keyFormat: 'xai-...', keyURL: 'https://console.x.ai' },
    tags: ['imageGeneration', 'webSearch'],
  },
  vercel: {
    name: 'Vercel AI Gateway',
    description: 'Models of many makers with one key',
    url: 'https://vercel.com/ai-gateway',
    api: { defaultBaseURL: 'https://ai-gateway.vercel.sh', keyURL: 'https://vercel.com/dashboard/ai-gateway/api-keys' },
    tags: ['imageGeneration', 'webSearch'],
  },
  'opencode-go': {
    name: 'OpenCode Go',
    description: 'Open models at a monthly price',
    url: 'https://opencode.ai/go',
    api: { defaultBaseURL: 'https://opencode.ai/zen/go', keyFormat: 'sk-...', keyURL: 'https://opencode.ai/auth' },
  },
  'opencode-zen': {
    name: 'OpenCode Zen',
    description: 'Models tested for coding agents',
    url: 'https://opencode.ai/zen',
    api: { defaultBaseURL: 'https://opencode.ai/zen', keyFormat: 'sk-...', keyURL: 'https://opencode.ai/auth' },
  },
  minimax: {
    name: 'MiniMax',
    description: 'MiniMax models',
    url: 'https://www.minimax.io',
    api: { defaultBaseURL: 'https://api.minimax.io/v1', keyURL: 'https://platform.minimax.io/user-center/basic-information/interface-key' },
  },
  'z-ai': {
    name: 'Z.ai',
    description: 'GLM models',
    url: 'https://z.ai',
    api: { defaultBaseURL: 'https://api.z.ai/api/paas/v4', keyURL: 'https://z.ai/manage-apikey/apikey-list' },
  },
  groq: {
    name: 'Groq',
    description: 'Open models, served fast',
    url: 'https://groq.com',
    api: { defaultBaseURL: 'https://api.groq.com/openai/v1', keyFormat: 'gsk_...', keyURL: 'https://console.groq.com/keys' },
  },
  cerebras: {
    name: 'Cerebras',
    description: 'Open models, served fast',
    url: 'https://www.cerebras.ai',
    api: { defaultBaseURL: 'https://api.cerebras.ai/v1', keyFormat: 'csk-...', keyURL: 'https://cloud.cerebras.ai' },
  },
  deepinfra: {
    name: 'DeepInfra',
    description: 'Open models',
    url: 'https://deepinfra.com',
    api: { defaultBaseURL: 'https://api.deepinfra.com/v1', keyURL: 'https://deepinfra.com/dash/api_keys' },
    tags: ['imageGeneration'],
  },
  together: {
    name: 'Together AI',
    description: 'Open models',
    url: 'https://www.together.ai',
    api: { defaultBaseURL: 'https://api.together.xyz/v1', keyURL: 'https://api.together.ai/settings/api-keys' },
    tags: ['imageGeneration'],
  },
  fireworks: {
    name: 'Fireworks AI',
    description: 'Open models',
    url: 'https://fireworks.ai',
    api: {
      defaultBaseURL: 'https://api.fireworks.ai/inference/v1',
      keyFormat: 'fw_...',
      keyURL: 'https://app.fireworks.ai/settings/users/api-keys',
    },
    tags: ['imageGeneration'],
  },
  ollama: {
    name: 'Ollama',
    description: 'Models that run on this computer',
    url: 'https://ollama.com',
    api: { defaultBaseURL: 'http://localhost:11434/v1' },
    requiresAPIKey: false,
  },
  lmstudio: {
    name: 'LM Studio',
    description: 'Models that run on this computer',
    url: 'https://lmstudio.ai',
    api: { defaultBaseURL: 'http://localhost:1234/v1' },
    requiresAPIKey: false,
  },
  jan: {
    name: 'Jan',
    description: 'Models that run on this computer',
    url: 'https://jan.ai',
    api: { defaultBaseURL: 'http://localhost:1337/v1' },
    requiresAPIKey: false,
  },
  localai: {
    name: 'LocalAI',
    description: 'Models that run on this computer',
    url: 'https://localai.io',
    api: { defaultBaseURL: 'http://localhost:8080/v1' },
    requiresAPIKey: false,
  },
  'openai-compatible': {
    name: 'OpenAI-compatible',
    description: 'Any server that speaks OpenAI’s API',
    url: '',
    api: { defaultBaseURL: '' },
  },
}

/** The metadata of every kind, in the kinds' fixed order. */
export const PROVIDER_METADATA: readonly ProviderMetadata[] = AIProviderTypeSchema.options.map((type) =>
  ProviderMetadataSchema.parse({ type, ...ROWS[type] }),
)
const byType = new Map(PROVIDER_METADATA.map((metadata) => [metadata.type, metadata]))

export function getProviderMetadata(type: AIProviderType): ProviderMetadata {
  const metadata = byType.get(type)
  if (!metadata) throw new Error(`No metadata for provider type ${type}`)
  return metadata
}

export const providerDisplayNames = Object.fromEntries(PROVIDER_METADATA.map(({ type, name }) => [type, name])) as Record<
  AIProviderType,
  string
>

/** A server on this computer: its models come and go, so its lists are read fresh each time. */
export function isLocalServer(type: AIProviderType): boolean {
  return getProviderMetadata(type).api.defaultBaseURL.startsWith('http://localhost')
}

/** Every link to a site outside passes through here; none is changed today. */
export function addRef(link: string): string {
  return link
}
