import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { isAuto } from './replacement.ts'

/** Where a person can go on whose model does not serve. */
type Move = {
  /** The model to move to, when one was found. */
  fix?: AIGatewayModel
  /** It is the same model through another connection. */
  fixIsSameModel?: boolean
  /** No connection lists any model. */
  nothingListed: boolean
}

export type GoneModel = Move & {
  kind: 'gone'
  name: string
  /** The connection that served it, where it is still known. */
  provider?: string
  reason: 'off' | 'dropped' | 'disconnected'
  /** The connection to switch on again. */
  disabledId?: AIProviderConfigId
}

/** How the model that a chat is on stands. */
export type ModelStatus =
  | { kind: 'loading' | 'ready' | 'none-chosen' | 'no-models' }
  | GoneModel
  | (Move & { kind: 'provider-failed'; provider: string; message: string })

export type ModelNoticeAction = { label: string } & (
  | { kind: 'switch'; model: AIGatewayModel }
  | { kind: 'enable'; id: AIProviderConfigId }
  | { kind: 'add-provider' | 'choose' | 'retry' }
)
export const ADD_PROVIDER: ModelNoticeAction = { kind: 'add-provider', label: 'Add a provider' }
const CHOOSE: ModelNoticeAction = { kind: 'choose', label: 'Choose a model' }

/** What is said of a model that does not serve, with the way out. */
export type ModelNotice = {
  text: string
  detail?: string
  action?: ModelNoticeAction
  /** A second way out, which stands before the first. */
  secondary?: ModelNoticeAction
}

export function noticeFor(status: ModelStatus): ModelNotice | undefined {
  switch (status.kind) {
    case 'loading':
    case 'ready':
      return undefined
    case 'gone':
      return { text: goneText(status), ...goneActions(status) }
    case 'provider-failed':
      return {
        text: `Couldn’t load models from ${status.provider}`,
        detail: status.message,
        action: { kind: 'retry', label: 'Retry' },
        secondary: switchOrChoose(status),
      }
    case 'none-chosen':
      return { text: 'No model chosen', action: CHOOSE }
    case 'no-models':
      return { text: 'No models available', action: ADD_PROVIDER }
  }
}

export function switchOrChoose({ fix, fixIsSameModel, nothingListed }: Move): ModelNoticeAction {
  if (!fix) return nothingListed ? ADD_PROVIDER : CHOOSE
  const name = fixIsSameModel ? fix.providerName : isAuto(fix) ? 'Auto' : fix.name
  return { kind: 'switch', label: `Switch to ${name.trim()}`, model: fix }
}

/** The way back to the person's own model first, where a press can lead there. */
export function goneActions(status: GoneModel): Pick<ModelNotice, 'action' | 'secondary'> {
  const move = switchOrChoose(status)
  const { disabledId, provider, reason } = status
  if (disabledId) return { action: { kind: 'enable', id: disabledId, label: provider ? `Enable ${provider}` : 'Enable' }, secondary: move }
  // No press puts a removed key back.
  if (reason === 'disconnected' && move !== ADD_PROVIDER) return { action: move, secondary: ADD_PROVIDER }
  return { action: move }
}

export function goneText({ name, provider, reason }: GoneModel): string {
  if (reason === 'off') {
    return provider ? `${provider} is turned off, so ${name} isn’t available` : `${name} isn’t available while its provider is turned off`
  }
  if (!provider) return `${name} isn’t available anymore`
  if (reason === 'dropped') return `${provider} doesn’t offer ${name} anymore`
  return `${provider} isn’t connected anymore, so ${name} isn’t available`
}
