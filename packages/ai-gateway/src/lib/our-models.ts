import type { AIProviderConfig } from './provider-config.ts'
import type { AIProviderType } from './provider-type.ts'

/** The models of our own platform. `text` is the automatic model, which the model picker calls Auto. */
export const OUR_MODELS = {
  author: 'tesselwick',
  providerType: 'tesselwick' satisfies AIProviderType,
  text: { id: 'tesselwick/auto' },
  image: { id: 'tesselwick/image' },
} as const

/** Whether a model is the platform's automatic one. */
export const isAuto = ({ providerId }: { providerId?: string | undefined }): boolean => providerId === OUR_MODELS.text.id

/** The template of the platform's connection while a person is signed in. Its key and address are added then. */
export const OUR_PROVIDER_CONFIG = {
  id: 'tesselwick' as AIProviderConfig['id'],
  type: OUR_MODELS.providerType,
  displayName: 'Tesselwick',
  cacheIdentifier: 'tesselwick-platform',
} as const
