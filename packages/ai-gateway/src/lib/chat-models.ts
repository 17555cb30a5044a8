import type { AIGatewayModel } from './model.ts'

/** OpenAI lists every model it serves without saying what each is for. These handle only pictures, sound or numbers. */
const NOT_FOR_CHATS_OF_OPENAI =
  /^(?:babbage|chatgpt-image|dall-e|davinci|gpt-image|gpt-live|omni-moderation|sora|text-embedding|tts|whisper)|-(?:audio|instruct|realtime|transcribe|tts)(?:-|$)/
/** The same for other makers, whose servers list such models among those for chats. */
const NOT_FOR_CHATS =
  /decision|deep-research|embed|-image(?:-|$)|live-translate|lyria|moderation|nano-banana|native-audio|prompt-guard|rerank|seedance|seedream|stable-diffusion|transcribe|whisper|(?:^|[^a-z])(?:aqa|bge|flux|imagen|minilm|tts|veo)(?![a-z])/i

/** Whether a model can be used in a chat, judged by its name. */
export const isForChats = ({ author, canonicalId }: Pick<AIGatewayModel, 'author' | 'canonicalId'>): boolean =>
  !NOT_FOR_CHATS.test(canonicalId) && !(author === 'openai' && NOT_FOR_CHATS_OF_OPENAI.test(canonicalId))
