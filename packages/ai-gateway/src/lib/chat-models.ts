import type { AIGatewayModel } from './model.ts'

/** OpenAI lists all that it serves, and says of none what it does: these make or read pictures, sound and numbers alone. */
const NOT_FOR_CHATS_OF_OPENAI =
  /^(?:babbage|chatgpt-image|dall-e|davinci|gpt-image|gpt-live|omni-moderation|sora|text-embedding|tts|whisper)|-(?:audio|instruct|realtime|transcribe|tts)(?:-|$)/
/** What other makers call theirs: servers list them among the models that talk. */
const NOT_FOR_CHATS =
  /decision|deep-research|embed|-image(?:-|$)|live-translate|lyria|moderation|nano-banana|native-audio|prompt-guard|rerank|seedance|seedream|stable-diffusion|transcribe|whisper|(?:^|[^a-z])(?:aqa|bge|flux|imagen|minilm|tts|veo)(?![a-z])/i

/** Whether a chat can talk to a model, judged by its name. */
export const isForChats = ({ author, canonicalId }: Pick<AIGatewayModel, 'author' | 'canonicalId'>): boolean =>
  !NOT_FOR_CHATS.test(canonicalId) && !(author === 'openai' && NOT_FOR_CHATS_OF_OPENAI.test(canonicalId))
