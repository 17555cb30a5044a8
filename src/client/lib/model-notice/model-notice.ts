import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { isAuto } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { SignInAccountType } from '../provider-connect/connect-providers.ts'
import type { ModelSource } from './replacement.ts'

/** What the app calls the accounts whose plans serve models. */
const SIGN_IN_ACCOUNT_NAMES: Record<SignInAccountType, string> = {
  'chatgpt-account': 'ChatGPT',
  'claude-account': 'Claude',
  'grok-account': 'Grok',
}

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
  /** The connection that served it. */
  provider?: string
  reason: 'disconnected' | 'dropped' | 'off' | 'signed-out'
  /** Signing in to it brings the model back. */
  account?: SignInAccountType
  accountId?: string
  /** It came through the platform's own connection, which is not there. */
  isOurs?: boolean
  /** The connection to switch on again. */
  disabledId?: AIProviderConfigId
  source?: ModelSource
}

/** How the model that a chat is on stands. */
export type ModelStatus =
  | { kind: 'list-failed' | 'loading' | 'no-models' | 'none-chosen' | 'ready' }
  | { kind: 'newer'; newer: AIGatewayModel }
  | GoneModel
  | (Move & { kind: 'provider-failed'; provider: string; message: string })

export type ModelNoticeAction = { label: string } & (
  | { kind: 'switch'; model: AIGatewayModel }
  | { kind: 'enable'; id: AIProviderConfigId }
  | { kind: 'sign-in'; account: SignInAccountType; accountId?: string }
  | { kind: 'add-provider' | 'choose' | 'log-in' | 'retry' }
)
const ADD_PROVIDER: ModelNoticeAction = { kind: 'add-provider', label: 'Add a provider' }
const CHOOSE: ModelNoticeAction = { kind: 'choose', label: 'Choose a model' }
const RETRY: ModelNoticeAction = { kind: 'retry', label: 'Retry' }

/** What is said of a chat's model, with the way out. */
export type ModelNotice = {
  text: string
  /** An `offer` can be put aside; a `problem` stands until it is mended. */
  tone: 'offer' | 'problem'
  dismissible: boolean
  detail?: string
  action?: ModelNoticeAction
  /** A second way out, which stands before the first. */
  secondary?: ModelNoticeAction
  /** Where a model that is gone came from, by the name that the notice calls it. */
  connection?: ModelSource & { name: string }
}

const problem = (notice: Omit<ModelNotice, 'dismissible' | 'tone'>): ModelNotice => ({ ...notice, dismissible: false, tone: 'problem' })

export function noticeFor(status: ModelStatus): ModelNotice | undefined {
  switch (status.kind) {
    case 'loading':
    case 'ready':
      return undefined
    case 'newer':
      return {
        text: `A newer version of your model is available. Switch to ${status.newer.name.trim()}?`,
        tone: 'offer',
        dismissible: true,
        action: { kind: 'switch', label: 'Switch', model: status.newer },
      }
    case 'gone':
      return problem({ text: goneText(status), ...goneActions(status) })
    case 'provider-failed':
      return problem({
        text: `Couldn’t load models from ${status.provider}`,
        detail: status.message,
        action: RETRY,
        secondary: switchOrChoose(status),
      })
    case 'list-failed':
      return problem({ text: 'Couldn’t load models', action: RETRY })
    case 'none-chosen':
      return problem({ text: 'No model chosen', action: CHOOSE })
    case 'no-models':
      return problem({ text: 'No models available', action: ADD_PROVIDER })
  }
}

/** Moving on to another model. */
function switchOrChoose({ fix, fixIsSameModel, nothingListed }: Move): ModelNoticeAction {
  if (!fix) return nothingListed ? ADD_PROVIDER : CHOOSE
  const name = fixIsSameModel ? fix.providerName : isAuto(fix) ? 'Auto' : fix.name
  return { kind: 'switch', label: `Switch to ${name.trim()}`, model: fix }
}

/** The way back to the person's own model first, where a press can lead there. */
function goneActions(status: GoneModel): Pick<ModelNotice, 'action' | 'connection' | 'secondary'> {
  const move = switchOrChoose(status)
  const { account, accountId, disabledId, isOurs, provider, reason, source } = status
  const name = account ? SIGN_IN_ACCOUNT_NAMES[account] : isOurs ? 'Tesselwick' : (provider ?? status.name)
  const back = (action: ModelNoticeAction) => ({ action, secondary: move, ...(source && { connection: { ...source, name } }) })
  if (account) {
    const label = reason === 'signed-out' ? 'Sign in' : `Connect ${name}`
    return back({ kind: 'sign-in', account, label, ...(accountId !== undefined && { accountId }) })
  }
  if (disabledId) return back({ kind: 'enable', id: disabledId, label: provider ? `Enable ${provider}` : 'Enable' })
  if (isOurs) return back({ kind: 'log-in', label: 'Log in to Tesselwick' })
  // No press puts a removed key back.
  if (reason === 'disconnected' && move !== ADD_PROVIDER) return { action: move, secondary: ADD_PROVIDER }
  return { action: move }
}

function goneText({ account, name, provider, reason }: GoneModel): string {
  if (account && reason === 'signed-out') return `You’re signed out of ${SIGN_IN_ACCOUNT_NAMES[account]}`
  if (reason === 'off') {
    return provider ? `${provider} is turned off, so ${name} isn’t available` : `${name} isn’t available while its provider is turned off`
  }
  if (!provider) return `${name} isn’t available anymore`
  if (reason === 'dropped') return `${provider} doesn’t offer ${name} anymore`
  return `${provider} isn’t connected anymore, so ${name} isn’t available`
}
