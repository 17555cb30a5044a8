import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import type { MakeClients } from './client-maker.ts'

// Apart from the makers of the other clients, whose libraries load with the first request to a model.

const joined = new Map<AIProviderType, MakeClients>()

/** A kind of connection whose models are driven in a way of their own joins here, such as an account served by a program. */
export function registerClientMaker(type: AIProviderType, make: MakeClients) {
  joined.set(type, make)
}

export const joinedClientMaker = (type: AIProviderType): MakeClients | undefined => joined.get(type)
