/** Describes one type of provider. The defaults are those of OpenAI's chat completions API. */
type ProviderRow = {
  name: string
  description: string
  url: string
  api: {
    /** Empty if the person must enter one. An address on "http://localhost" marks a local server. */
    defaultBaseURL: string
    keyFormat?: string
    keyURL?: string
    /** The headers that carry the key. `authorization` sends it as a bearer token. */
    keyHeaders?: readonly ('authorization' | 'x-api-key' | 'x-goog-api-key')[]
    /** Headers to send along with the key. */
    headers?: Readonly<Record<string, string>>
    /** Maps the beginning of a request's path to its replacement, below the base address without its version. */
    folders?: Readonly<Record<string, string>>
    /** Where the OpenAI-compatible paths begin, if not at the first version. */
    openAIFolder?: string
    /** The folder of the chat paths, below `openAIFolder`. */
    chatFolder?: string
  }
  canAddManually?: boolean
  requiresAPIKey?: boolean
  quirks?: { supportsMultipartToolResults?: boolean }
  tags?: ('imageGeneration' | 'recommended' | 'webSearch')[]
  /** The model that suits most work. The newest release keeps the tag (see release-order.ts). */
  everydayModel?: RegExp
}

const multipart = { supportsMultipartToolResults: true }
const signIn = { canAddManually: false, requiresAPIKey: false }

/**
 * The types of connection to a model provider, in the order in which lists show them. `tesselwick` is our own platform.
 *
 * To add a type, add a row here. That is enough for a provider with an API like OpenAI's chat completions; one that differs in more than
 * data also needs an adapter in `main/providers/adapters`. Add a line to `provider-kinds.fixture.ts` to test it from the key to a reply.
 */
export const PROVIDERS = {
  tesselwick: {
    name: 'Tesselwick',
    description: 'The models that come with a Tesselwick account',
    url: '',
    api: {
      defaultBaseURL: '',
      folders: { '': '/v1' },
    },
    tags: ['imageGeneration', 'recommended', 'webSearch'],
    ...signIn,
  },
  'chatgpt-account': {
    name: 'ChatGPT',
    description: 'Use your ChatGPT plan',
    url: 'https://chatgpt.com',
    api: {
      defaultBaseURL: 'https://api.openai.com',
      folders: { '': '/v1' },
    },
    quirks: multipart,
    tags: ['webSearch'],
    ...signIn,
    everydayModel: /^gpt-\d+(\.\d+)?(-terra)?$/,
  },
  'claude-account': {
    name: 'Claude',
    description: 'Use your Claude plan',
    url: 'https://claude.ai',
    api: { defaultBaseURL: '' },
    quirks: multipart,
    ...signIn,
    everydayModel: /^claude-sonnet-\d+(\.\d+)?$/,
  },
  'grok-account': {
    name: 'Grok',
    description: 'Use your Grok subscription',
    url: 'https://grok.com',
    api: { defaultBaseURL: 'https://api.x.ai/v1' },
    tags: ['imageGeneration', 'webSearch'],
    ...signIn,
    everydayModel: /^grok-\d+(\.\d+)?$/,
  },
  anthropic: {
    name: 'Anthropic',
    description: 'Claude models',
    url: 'https://www.anthropic.com',
    api: {
      defaultBaseURL: 'https://api.anthropic.com',
      keyFormat: 'sk-ant-...',
      keyURL: 'https://console.anthropic.com/settings/keys',
      // Google's own clients include the version in their paths.
      folders: { '/v1': '/v1', '': '/v1' },
      keyHeaders: ['x-api-key'],
      headers: { 'anthropic-version': '2023-06-01' },
    },
    quirks: multipart,
    tags: ['recommended', 'webSearch'],
    everydayModel: /^claude-sonnet-\d+(\.\d+)?$/,
  },
  openai: {
    name: 'OpenAI',
    description: 'GPT models',
    url: 'https://openai.com',
    api: {
      defaultBaseURL: 'https://api.openai.com',
      keyFormat: 'sk-...',
      keyURL: 'https://platform.openai.com/api-keys',
      folders: { '': '/v1' },
    },
    quirks: multipart,
    tags: ['imageGeneration', 'recommended', 'webSearch'],
    everydayModel: /^gpt-\d+(\.\d+)?(-terra)?$/,
  },
  google: {
    name: 'Google',
    description: 'Gemini models',
    url: 'https://ai.google.dev',
    api: {
      defaultBaseURL: 'https://generativelanguage.googleapis.com/v1beta',
      keyFormat: 'AIza...',
      keyURL: 'https://aistudio.google.com/apikey',
      folders: { '/v1beta': '' },
      openAIFolder: '/openai',
      keyHeaders: ['x-goog-api-key'],
    },
    tags: ['imageGeneration', 'recommended', 'webSearch'],
    // Free keys have no access to Pro models.
    everydayModel: /^gemini-(\d+(\.\d+)?-flash(-preview)?|flash-latest)$/,
  },
  openrouter: {
    name: 'OpenRouter',
    description: 'Models from many companies, with one key',
    url: 'https://openrouter.ai',
    api: {
      defaultBaseURL: 'https://openrouter.ai/api',
      keyFormat: 'sk-or-...',
      keyURL: 'https://openrouter.ai/settings/keys',
      // Paths that aren't in the first version yet are next to it.
      folders: { '/alpha/': '/alpha/', '': '/v1' },
    },
    tags: ['imageGeneration', 'recommended', 'webSearch'],
    everydayModel: /^claude-sonnet-\d+(\.\d+)?$/,
  },
  'x-ai': {
    name: 'xAI',
    description: 'Grok models',
    url: 'https://x.ai',
    api: { defaultBaseURL: 'https://api.x.ai/v1', keyFormat: 'xai-...', keyURL: 'https://console.x.ai' },
    tags: ['imageGeneration', 'webSearch'],
    everydayModel: /^grok-\d+(\.\d+)?$/,
  },
  vercel: {
    name: 'Vercel AI Gateway',
    description: 'Models from many companies, with one key',
    url: 'https://vercel.com/ai-gateway',
    api: {
      defaultBaseURL: 'https://ai-gateway.vercel.sh',
      keyURL: 'https://vercel.com/dashboard/ai-gateway/api-keys',
      folders: { '': '/v4/ai' },
    },
    tags: ['imageGeneration', 'webSearch'],
    everydayModel: /^claude-sonnet-\d+(\.\d+)?$/,
  },
  'opencode-go': {
    name: 'OpenCode Go',
    description: 'Open models at a monthly price',
    url: 'https://opencode.ai/go',
    api: {
      defaultBaseURL: 'https://opencode.ai/zen/go',
      keyFormat: 'sk-...',
      keyURL: 'https://opencode.ai/auth',
      folders: { '': '/v1' },
      keyHeaders: ['authorization', 'x-api-key', 'x-goog-api-key'],
    },
    everydayModel: /^kimi-k\d+(\.\d+)?$/,
  },
  'opencode-zen': {
    name: 'OpenCode Zen',
    description: 'Models tested for coding agents',
    url: 'https://opencode.ai/zen',
    api: {
      defaultBaseURL: 'https://opencode.ai/zen',
      keyFormat: 'sk-...',
      keyURL: 'https://opencode.ai/auth',
      folders: { '': '/v1' },
      keyHeaders: ['authorization', 'x-api-key', 'x-goog-api-key'],
    },
    everydayModel: /^claude-sonnet-\d+([.-]\d+)?$/,
  },
  minimax: {
    name: 'MiniMax',
    description: 'MiniMax models',
    url: 'https://www.minimax.io',
    api: {
      defaultBaseURL: 'https://api.minimax.io/v1',
      keyURL: 'https://platform.minimax.io/user-center/basic-information/interface-key',
      folders: { '/messages': '/anthropic/v1/messages' },
      keyHeaders: ['authorization', 'x-api-key'],
    },
    everydayModel: /^minimax-m\d+(\.\d+)?$/i,
  },
  'z-ai': {
    name: 'Z.ai',
    description: 'GLM models',
    url: 'https://z.ai',
    api: {
      defaultBaseURL: 'https://api.z.ai/api/paas/v4',
      keyURL: 'https://z.ai/manage-apikey/apikey-list',
      openAIFolder: '',
    },
    everydayModel: /^glm-\d+(\.\d+)?$/,
  },
  groq: {
    name: 'Groq',
    description: 'Open models, served fast',
    url: 'https://groq.com',
    api: { defaultBaseURL: 'https://api.groq.com/openai/v1', keyFormat: 'gsk_...', keyURL: 'https://console.groq.com/keys' },
    everydayModel: /^gpt-oss-120b$/,
  },
  cerebras: {
    name: 'Cerebras',
    description: 'Open models, served fast',
    url: 'https://www.cerebras.ai',
    api: { defaultBaseURL: 'https://api.cerebras.ai/v1', keyFormat: 'csk-...', keyURL: 'https://cloud.cerebras.ai' },
    everydayModel: /^oss-120b$/,
  },
  deepinfra: {
    name: 'DeepInfra',
    description: 'Open models',
    url: 'https://deepinfra.com',
    api: {
      defaultBaseURL: 'https://api.deepinfra.com/v1',
      keyURL: 'https://deepinfra.com/dash/api_keys',
      // The chat paths are in a folder of their own, next to the models.
      chatFolder: '/openai',
    },
    tags: ['imageGeneration'],
    everydayModel: /^openai\/gpt-oss-120b$/,
  },
  together: {
    name: 'Together AI',
    description: 'Open models',
    url: 'https://www.together.ai',
    api: { defaultBaseURL: 'https://api.together.xyz/v1', keyURL: 'https://api.together.ai/settings/api-keys' },
    tags: ['imageGeneration'],
    everydayModel: /^openai\/gpt-oss-120b$/,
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
    description: 'Any server compatible with OpenAI’s API',
    url: '',
    api: { defaultBaseURL: '' },
  },
} satisfies Readonly<Record<string, ProviderRow>>

export const providerRow = (type: keyof typeof PROVIDERS): ProviderRow => PROVIDERS[type]
