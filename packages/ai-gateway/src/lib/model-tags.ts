import type { AIGatewayModel, ModelTag } from './model.ts'
import { OUR_MODELS } from './our-models.ts'
import type { AIProviderConfig } from './provider-config.ts'
import { AIProviderTypeSchema } from './provider-type.ts'
import { providerRow } from './providers.ts'
import { isWorkersAiProviderConfig } from './workers-ai.ts'

/** Tags of single models that no rule below would give. */
const MODEL_TAGS: Record<string, ModelTag[]> = {
  'gpt-oss-120b': ['coding'],
}

/** Model lines that work well with tools, each with the first version that does. */
const RECOMMENDED_FLOORS: [prefix: string, floor: number][] = [
  ['claude-fable-', 5],
  ['claude-haiku-', 4.5],
  ['claude-opus-', 5],
  ['claude-sonnet-', 5],
  ['deepseek-v', 4],
  ['gemini-', 3],
  ['glm-', 5],
  ['gpt-', 5.4],
  ['grok-', 4.3],
  ['kimi-k', 2.5],
  ['minimax-m', 2.5],
]

const CODING_PREFIXES = ['claude-', 'codestral', 'deepseek-', 'devstral', 'gemini-', 'glm-', 'grok-', 'kimi-k', 'minimax-m', 'qwen3']

/** The everyday model for each type of connection. */
const DEFAULT_MODELS_BY_CONFIG_TYPE = new Map(AIProviderTypeSchema.options.map((type) => [type, providerRow(type).everydayModel]))
const WORKERS_AI_DEFAULT_MODEL = /^gpt-oss-120b$/

/** The tags that follow from a model's line and version. */
function getFloorTags(canonicalId: string): ModelTag[] {
  if (canonicalId.startsWith('gpt-') && canonicalId.includes('nano')) return ['coding']
  if (RECOMMENDED_FLOORS.some(([prefix, floor]) => matchesVersionFloor(canonicalId, prefix, floor))) return ['coding', 'recommended']
  if (CODING_PREFIXES.some((prefix) => canonicalId.startsWith(prefix))) return ['coding']
  return matchesVersionFloor(canonicalId, 'gpt-', 5) ? ['coding'] : []
}

/** Whether the id belongs to the line that `prefix` names, at version `floor` or later. */
export function matchesVersionFloor(id: string, prefix: string, floor: number): boolean {
  if (!id.startsWith(prefix)) return false
  const rest = id.slice(prefix.length)
  const version = /^\d+(?:\.\d+)?/.exec(rest)?.[0]
  return version !== undefined && !/^[a-z]/i.test(rest.slice(version.length)) && Number(version) >= floor
}

/** Whether a model belongs to a generation that its maker has left behind. */
export function isLegacy(canonicalId: string): boolean {
  if (/^(?:o\d|claude-3|claude-sonnet-4|claude-opus-4|gpt-[34])/.test(canonicalId)) return true
  const isBelow = (prefix: string, floor: number) => !matchesVersionFloor(canonicalId, prefix, floor)
  if (canonicalId.startsWith('claude-haiku-')) return isBelow('claude-haiku-', 4.5)
  if (/^gemini-\d/.test(canonicalId)) return isBelow('gemini-', 3)
  return matchesVersionFloor(canonicalId, 'gpt-', 5) && isBelow('gpt-', 5.4)
}

/** Adds the tags that the rules here give to a model. Tags from its provider's list come first. */
export function addHeuristicTags(model: AIGatewayModel, config: Pick<AIProviderConfig, 'baseURL' | 'type'>): AIGatewayModel {
  const { author, canonicalId, providerId } = model
  const tags = new Set<ModelTag>([
    ...model.tags,
    ...getFloorTags(canonicalId),
    ...(Object.hasOwn(MODEL_TAGS, canonicalId) ? MODEL_TAGS[canonicalId] : []),
  ])
  if (isLegacy(canonicalId)) {
    tags.delete('recommended')
    tags.add('legacy')
  }
  if ((config.type === 'openai' || config.type === 'openai-compatible') && canonicalId.endsWith('-codex')) {
    tags.delete('recommended')
    tags.delete('default')
  }
  const everyday = isWorkersAiProviderConfig(config) ? WORKERS_AI_DEFAULT_MODEL : DEFAULT_MODELS_BY_CONFIG_TYPE.get(config.type)
  if (everyday?.test(canonicalId)) tags.add('default')
  if (author === OUR_MODELS.author) {
    tags.add('recommended').add('coding')
    if (providerId === OUR_MODELS.text.id) tags.add('default')
  }
  return { ...model, tags: [...tags] }
}
