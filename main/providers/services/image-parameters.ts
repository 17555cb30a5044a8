/*
 * Answers which connections can make a picture, what parameters they take and which of the
 * requested ones are sent. All of it derives from the `images` entry of the provider adapters, so
 * a kind without one counts as unable to make images. The same table serves to describe the
 * parameters to the model and to filter what the model then asks for, which keeps the two in
 * agreement.
 */
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { byProvider } from '../adapters/adapters.ts'
import type { ImageCapabilities } from '../adapters/provider-adapter.ts'
import { selectProviderConfigs } from './select-provider-configs.ts'

/** The parameters of image models, by kind of connection. Contains only kinds that can make images. */
export const IMAGE_CAPABILITIES: Partial<Record<AIProviderType, ImageCapabilities>> = byProvider(({ images }) => images)
/** The kinds in order of preference for making an image. */
const IMAGE_PRIORITY = Object.keys(IMAGE_CAPABILITIES) as AIProviderType[]

/**
 * Stands in for kinds without images, so callers need no check of their own.
 */
const WITHOUT_PARAMETERS: ImageCapabilities = { params: {}, supportsStreaming: false }
const imageCapabilitiesForProvider = (type: AIProviderType): ImageCapabilities => IMAGE_CAPABILITIES[type] ?? WITHOUT_PARAMETERS
export const imageModelSupportsStreaming = (type: AIProviderType): boolean => imageCapabilitiesForProvider(type).supportsStreaming

/** The name under which a kind's client expects its options, if that isn't the kind's name. */
const PROVIDER_IMAGE_OPTION_NAMESPACE = byProvider(({ images }) => images?.namespace)

type Calling = { callingModel: Pick<AIGatewayModel, 'params'> | undefined; configs: readonly AIProviderConfig[] }

/** The connections that `generate_image` tries for a chat, best first. */
export function selectImageProviderConfigs({ callingModel, configs }: Calling): AIProviderConfig[] {
  // Without a calling model the id is compared with `undefined`, so no connection is preferred and
  // the order of kinds decides.
  const preferredProviderConfig = configs.find(({ id }) => id === callingModel?.params.providerConfigId)
  return selectProviderConfigs({ configs, preferredProviderConfig, providerTypePriority: IMAGE_PRIORITY })
}

/** Describes the available image parameters to the model. */
export function imageParametersDescription({ callingModel, configs }: Calling): string {
  // Only the connection that would be tried first is described. The others may take different
  // parameters.
  const first = callingModel && selectImageProviderConfigs({ callingModel, configs }).at(0)
  return describeImageParameters(first ? imageCapabilitiesForProvider(first.type) : WITHOUT_PARAMETERS)
}

export function describeImageParameters({ params, shapeGuidance }: Pick<ImageCapabilities, 'params' | 'shapeGuidance'>): string {
  // A parameter 'quality' with the values 'low' and 'high' becomes "- quality: one of low, high".
  const lines = Object.entries(params).map(([name, { values }]) => `- ${name}: one of ${values.join(', ')}`)
  const told = lines.length
    ? [
        'Optional image parameters supported by the selected model, passed as a `parameters` object:',
        ...lines,
        'Unsupported parameter names or values are ignored.',
      ]
    : ['The selected image model accepts no additional parameters.']
  return [...told, ...(shapeGuidance ? [shapeGuidance] : [])].join('\n')
}

export type ImageParameters = Readonly<Record<string, boolean | number | string>>
type ResolvedImageParameters = { aspectRatio?: `${number}:${number}`; namespace: string; providerParams: ImageParameters }

/** The model's parameters, limited to those that the kind supports. */
export function resolveImageParameters({
  parameters = {},
  providerType,
}: {
  parameters?: ImageParameters | undefined
  providerType: AIProviderType
}): ResolvedImageParameters {
  const { params } = imageCapabilitiesForProvider(providerType)
  const taken = Object.entries(params).flatMap(([name, { values, via }]) => {
    // Only the object's own entries count, not what it inherits from its prototype.
    const value = Object.hasOwn(parameters, name) ? parameters[name] : undefined
    // Compared as text, so the number 2 matches '2', but the value is kept with its own type. A
    // value that isn't listed is dropped without an error, as the description tells the model.
    return value !== undefined && values.includes(String(value)) ? [{ name, value, via }] : []
  })
  // An aspect ratio takes the client's standard option only if the kind says so. Marked
  // 'providerOption', it ends up in `providerParams` instead.
  const ratio = taken.find(({ name, via }) => name === 'aspectRatio' && via === 'standard')?.value
  // For example, '16:9' via 'standard' and quality 'high' via 'providerOption' give that
  // `aspectRatio` and `providerParams` of `{ quality: 'high' }`.
  return {
    ...(typeof ratio === 'string' && { aspectRatio: ratio as `${number}:${number}` }),
    namespace: PROVIDER_IMAGE_OPTION_NAMESPACE[providerType] ?? providerType,
    providerParams: Object.fromEntries(taken.filter(({ via }) => via === 'providerOption').map(({ name, value }) => [name, value])),
  }
}

/** The parameters that were actually sent. */
export const appliedParametersFrom = ({ aspectRatio, providerParams }: ResolvedImageParameters): ImageParameters => ({
  ...(aspectRatio !== undefined && { aspectRatio }),
  ...providerParams,
})
