import { baseURLWithDefault, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { z } from 'zod'
import { askServer } from '../proxy/ask-server.ts'

type Listed = { id: string; created?: number | null | undefined }

/** Finds out which of the listed models accept pictures, in the list's order. Undefined where the server doesn't tell. */
export async function readSight(config: AIProviderConfig, models: readonly Listed[]): Promise<(boolean | undefined)[]> {
  const address = baseURLWithDefault(config).replace(/\/v1$/, '')
  if (config.type === 'ollama') return fewAtOnce(models, 8, (model) => sightInOllama(config, address, model))
  if (config.type !== 'lmstudio' || !models.length) return models.map(sightInList)
  const kinds = LMStudioSchema.safeParse(await askServer(config, `${address}/api/v0/models`)).data?.data ?? []
  return models.map(({ id }) => {
    const kind = kinds.find((model) => model.id === id)?.type
    return kind === undefined ? undefined : kind === 'vlm'
  })
}

const LMStudioSchema = z.object({ data: z.array(z.object({ id: z.string(), type: z.string() })) })

const ModalitiesSchema = z.array(z.string()).optional().catch(undefined)
/** The fields in which servers and gateways tell it. */
const SightSchema = z.object({
  input_modalities: ModalitiesSchema,
  architecture: z.object({ input_modalities: ModalitiesSchema }).optional().catch(undefined),
  capabilities: z.object({ vision: z.boolean() }).optional().catch(undefined),
})

function sightInList(model: Listed): boolean | undefined {
  const { architecture, capabilities, input_modalities: own } = SightSchema.parse(model)
  return (architecture?.input_modalities ?? own)?.includes('image') ?? capabilities?.vision
}

const OllamaSchema = z.object({ capabilities: z.array(z.string()).optional() })
/** By server, model and the date of its files. Lists are read with every message, and each model is a request of its own. */
const shown = new Map<string, boolean | undefined>()

async function sightInOllama(config: AIProviderConfig, address: string, { created, id }: Listed): Promise<boolean | undefined> {
  const key = [address, id, created].join(' ')
  if (shown.has(key)) return shown.get(key)
  const answer = OllamaSchema.safeParse(await askServer(config, `${address}/api/show`, { model: id }))
  if (!answer.success) return undefined
  const sees = answer.data.capabilities?.includes('vision')
  shown.set(key, sees)
  return sees
}
