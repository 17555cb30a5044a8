import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { isAuto } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { SignInAccountType } from '../../providers/connect-providers.ts'
import type { ModelSource } from './replacement.ts'

/** The app's names for the accounts whose plans include models. */
const SIGN_IN_ACCOUNT_NAMES: Record<SignInAccountType, string> = {
  'chatgpt-account': 'ChatGPT',
  'claude-account': 'Claude',
  'grok-account': 'Grok',
}

/** What a person can do if their model isn't available. */
type Move = {
  /** The model to switch to, if there is one. */
  fix?: AIGatewayModel
  /** `fix` is the same model through another connection. */
  fixIsSameModel?: boolean
  nothingListed: boolean
}

export type RemovedModel = Move & {
  kind: 'gone'
  name: string
  /** The connection that offered the model. */
  provider?: string
  reason: 'disconnected' | 'dropped' | 'off' | 'signed-out'
  /** The account to sign in to in order to get the model back. */
  account?: SignInAccountType
  accountId?: string
  /** The model came through the platform's own connection, which is missing. */
  isOurs?: boolean
  /** The connection to turn on again. */
  disabledId?: AIProviderConfigId
  source?: ModelSource
}

/** The chat's own connection can't be used, but another one has the same model. */
type MovableModel = Omit<RemovedModel, 'kind'> & {
  kind: 'movable'
  from: AIProviderConfigId
  /** The name of the chat's own connection, if this computer knows it. */
  fromName?: string
  offer: AIGatewayModel
  offerName: string
}

export type ModelStatus =
  | { kind: 'list-failed' | 'loading' | 'no-models' | 'none-chosen' | 'ready' }
  | { kind: 'newer'; newer: AIGatewayModel }
  | RemovedModel
  | MovableModel
  | (Move & { kind: 'provider-failed'; provider: string; message: string })

export type ModelNoticeAction = { label: string } & (
  | { kind: 'switch'; model: AIGatewayModel }
  | { kind: 'enable'; id: AIProviderConfigId }
  | { kind: 'continue'; from: AIProviderConfigId; through: AIProviderConfigId }
  | { kind: 'sign-in'; account: SignInAccountType; accountId?: string }
  | { kind: 'add-provider' | 'choose' | 'log-in' | 'retry' }
)
const ADD_PROVIDER: ModelNoticeAction = { kind: 'add-provider', label: 'Add a provider' }
const CHOOSE: ModelNoticeAction = { kind: 'choose', label: 'Choose a model' }
const RETRY: ModelNoticeAction = { kind: 'retry', label: 'Try again' }

/** What the app says about a chat's model, and what the person can do. */
export type ModelNotice = {
  text: string
  /** An `offer` can be dismissed. A `problem` stays until it is solved. */
  tone: 'offer' | 'problem'
  dismissible: boolean
  detail?: string
  action?: ModelNoticeAction
  /** A second action, shown before the first. */
  secondary?: ModelNoticeAction
  /** The connection of a missing model, with the name that the notice uses for it. */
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
    case 'movable':
      return problem({
        text: `This chat used ${status.fromName ?? 'a connection that this computer doesn’t have'}. Continue with ${status.offerName}?`,
        action: { kind: 'continue', label: 'Continue', from: status.from, through: status.offer.params.providerConfigId },
        secondary: wayBack(status) ?? CHOOSE,
      })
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

/** Returns the action for switching to another model. */
function switchOrChoose({ fix, fixIsSameModel, nothingListed }: Move): ModelNoticeAction {
  if (!fix) return nothingListed ? ADD_PROVIDER : CHOOSE
  const name = fixIsSameModel ? fix.providerName : isAuto(fix) ? 'Auto' : fix.name
  return { kind: 'switch', label: `Switch to ${name.trim()}`, model: fix }
}

/** Returns the actions for a missing model. If a click can bring the person's own model back, that comes first. */
function goneActions(status: RemovedModel): Pick<ModelNotice, 'action' | 'connection' | 'secondary'> {
  const move = switchOrChoose(status)
  const back = wayBack(status)
  if (back) return { action: back, secondary: move, ...(status.source && { connection: { ...status.source, name: ownName(status) } }) }
  // A removed key can't be restored with a click.
  if (status.reason === 'disconnected' && move !== ADD_PROVIDER) return { action: move, secondary: ADD_PROVIDER }
  return { action: move }
}

type Missing = Omit<RemovedModel, 'kind'>
const ownName = ({ account, isOurs, name, provider }: Missing) =>
  account ? SIGN_IN_ACCOUNT_NAMES[account] : isOurs ? 'Tesselwick' : (provider ?? name)

/** Returns the click that makes the model's own connection usable again, if there is one. */
function wayBack(missing: Missing): ModelNoticeAction | undefined {
  const { account, accountId, disabledId, isOurs, provider, reason } = missing
  if (account) {
    const label = reason === 'signed-out' ? 'Sign in' : `Connect ${ownName(missing)}`
    return { kind: 'sign-in', account, label, ...(accountId !== undefined && { accountId }) }
  }
  if (disabledId) return { kind: 'enable', id: disabledId, label: provider ? `Turn on ${provider}` : 'Turn on' }
  return isOurs ? { kind: 'log-in', label: 'Log in to Tesselwick' } : undefined
}

function goneText({ account, name, provider, reason }: RemovedModel): string {
  if (account && reason === 'signed-out') return `You’re signed out of ${SIGN_IN_ACCOUNT_NAMES[account]}`
  if (reason === 'off') {
    return provider ? `${provider} is turned off, so ${name} isn’t available` : `${name} isn’t available while its provider is turned off`
  }
  if (!provider) return `${name} isn’t available anymore`
  if (reason === 'dropped') return `${provider} doesn’t offer ${name} anymore`
  return `${provider} isn’t connected anymore, so ${name} isn’t available`
}
