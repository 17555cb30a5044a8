import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { useState } from 'react'
import type { Catalog } from '../../../../../main/providers/catalog.ts'
import { accountTypeOf, type NewConnection } from '../../providers/connect-providers.ts'
import { recommendedModel } from '../lists/main-model.ts'
import { chatModels } from '../lists/places.ts'
import { useCatalog } from '../picker/use-catalog.ts'
import { reasonOf } from '../../base/rpc/reason-of.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { useDefaultModelURI } from './use-default-model-uri.ts'

export const MAIN_MODEL_TITLE = 'Pick your main model'

export type MainModelChoice = {
  models: readonly AIGatewayModel[]
  isLoading: boolean
  /** Why there are no models, if the list couldn't be read. */
  failure?: { detail?: string; text: string }
  retry: () => Promise<void>
  isSaving: boolean
  /** The line under the page's title. */
  subtitle: string
  chosen: AIGatewayModelURI | undefined
  choose: (modelURI: AIGatewayModelURI) => void
  recommended: AIGatewayModel | undefined
  /** The model that new chats use now, if it belongs to a connection other than the new one. */
  current?: AIGatewayModel
  /** The name of the connection whose models are listed after the current one. */
  newFrom?: string
  /** Makes the chosen model the default, and then calls `after`. */
  save: (after: () => void) => Promise<void>
  /** The label of the button that saves. `word` is the page's usual label for it. */
  doneLabel: (word: string) => string
}

const isOf =
  (connection: NewConnection | undefined) =>
  ({ id, type }: { id: string; type: string }) => {
    if (!connection) return true
    if (connection.kind === 'sign-in') return type === accountTypeOf(connection.provider)
    return connection.providerConfigId === undefined || id === connection.providerConfigId
  }

function failureOf({ errors }: Pick<Catalog, 'errors'>, isNew: ReturnType<typeof isOf>): MainModelChoice['failure'] {
  const failed = errors.find(({ config }) => isNew(config))
  return failed && { text: `Couldn’t load models from ${failed.config.displayName.trim()}`, detail: failed.why ?? failed.message }
}

/** Which model new chats start on, asked of a person who has just connected something. Without a connection all models are offered. */
export function useMainModelChoice(connection: NewConnection | undefined): MainModelChoice {
  const { catalog, hasFailed, retry } = useCatalog()
  const { modelURI: usual, save: saveDefault } = useDefaultModelURI()
  const [picked, setPicked] = useState<AIGatewayModelURI>()
  const [isSaving, setSaving] = useState(false)

  const all = chatModels(catalog?.models ?? []).filter(({ restricted }) => !restricted)
  const isNew = isOf(connection)
  const models = all.filter(({ params }) => isNew({ id: params.providerConfigId, type: params.provider }))
  const served = all.find(({ uri }) => uri === usual)
  const current = served && !models.includes(served) ? served : undefined
  const recommended = recommendedModel(models, usual ?? undefined)
  // Someone who only adds a connection keeps their current model, unless they choose another.
  const chosen = picked ?? (current ?? recommended)?.uri
  const failure = hasFailed ? { text: 'Couldn’t load models' } : catalog && failureOf(catalog, isNew)
  return {
    models,
    isLoading: !hasFailed && (!catalog || usual === undefined || (!models.length && catalog.waiting.length > 0)),
    ...(failure && { failure }),
    retry,
    isSaving,
    subtitle: 'New chats start with it. You can change the model in any chat.',
    chosen,
    choose: setPicked,
    recommended,
    ...(current && { current, newFrom: models.at(0)?.providerName.trim() }),
    async save(after) {
      if (chosen !== undefined && chosen !== usual) {
        setSaving(true)
        try {
          await saveDefault(chosen)
        } catch (cause) {
          toast.error('Couldn’t save your choice of model', { description: reasonOf(cause), cause })
          return
        } finally {
          setSaving(false)
        }
      }
      after()
    },
    doneLabel: (word) => word,
  }
}
