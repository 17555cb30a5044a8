import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { isAuto, OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { ReactNode } from 'react'
import { ModelMakerIcon } from '../maker-icon/model-maker-icon.tsx'
import { AIProviderIcon } from '../../providers/ai-provider-icon.tsx'

/** A model's icon in a list: its maker's logo, or the app's own for automatic choice. */
export const ModelIcon = ({ model }: { model: Pick<AIGatewayModel, 'author' | 'providerId'> }) =>
  isAuto(model) ? (
    <AIProviderIcon className="size-4 shrink-0" colored type={OUR_MODELS.providerType} />
  ) : (
    <ModelMakerIcon author={model.author} />
  )

/** The heading above the models of one maker or connection. */
export const ModelGroupLabel = ({ children }: { children: ReactNode }) => (
  <span className="text-xs font-medium text-muted-foreground">{children}</span>
)
