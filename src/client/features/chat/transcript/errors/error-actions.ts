import { needsCredit, needsMoreMemory, refusesCredentials } from '@tesselwick/ai-gateway/lib/provider-failure/refusals.ts'
import { isLocalServer, PROVIDER_METADATA } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { isAuto, OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { MessageError, RecordedModel } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { RunAgainOptions } from '../../../../common/chats/contexts.ts'

export type ErrorAction = { label: string; run: () => void }

export type ErrorActionOptions = Omit<MessageError, 'message'> & {
  /** The type of the provider that failed. */
  provider?: string
  /** A model to offer in place of the one that failed. */
  switchTo?: Pick<RecordedModel, 'name' | 'providerId' | 'uri'>
  chooseModel?: () => void
  logIn?: () => void
  onModelChange?: (modelURI: string) => void
  onRunAgain?: (options?: RunAgainOptions) => void
  openProviderSettings?: () => void
  openSite?: (url: string) => void
  /** Signs in to the person's own account again. */
  signIn?: ErrorAction
}

const SIGN_IN_ACCOUNTS: ReadonlySet<string> = new Set(['chatgpt-account', 'claude-account', 'grok-account'])

/** What the person can do about a failure, most useful first. Leaves out what the surrounding screen can't do. */
export function errorActions(options: ErrorActionOptions): ErrorAction[] {
  const {
    chooseModel,
    classification,
    kind,
    logIn,
    onModelChange,
    onRunAgain,
    openProviderSettings,
    openSite,
    provider,
    signIn,
    switchTo,
  } = options
  if (switchTo && onModelChange) {
    const name = isAuto(switchTo) ? 'Auto' : (switchTo.name?.trim() ?? switchTo.uri)
    return [{ label: `Switch to ${name}`, run: () => onModelChange(switchTo.uri) }]
  }
  const offer = (label: string, run: (() => void) | undefined) => (run ? [{ label, run }] : [])
  const tryAgain = offer('Try again', onRunAgain && (() => onRunAgain()))
  const settings = offer('Open provider settings', openProviderSettings)
  const changeModel = offer('Change model', chooseModel)
  // Changing the model wouldn't help: another one needs the same disk space.
  if (kind === 'disk-full') return tryAgain
  const page = accountPage(provider)
  const account = offer('Open your account', page !== undefined && openSite ? () => openSite(page) : undefined)
  if (needsCredit(options)) return [...account, ...tryAgain, ...changeModel]
  if (classification === 'usage-limit') return [...changeModel, ...tryAgain, ...settings]
  if (classification === 'content-policy' || needsMoreMemory(options)) return [...changeModel, ...tryAgain]
  if (classification !== 'auth' && kind !== 'api-key') return [...tryAgain, ...changeModel]
  if (kind === 'api-call' && !refusesCredentials(options)) return [...account, ...tryAgain, ...changeModel]
  if (provider === OUR_MODELS.providerType) return [...offer('Log in', logIn), ...tryAgain, ...changeModel]
  if (provider !== undefined && SIGN_IN_ACCOUNTS.has(provider) && signIn) return [signIn, ...tryAgain, ...changeModel]
  return [...settings, ...tryAgain, ...changeModel]
}

/** The page on which the person sees their account with a provider, such as an unpaid bill. */
function accountPage(provider: string | undefined): string | undefined {
  const metadata = PROVIDER_METADATA.find(({ type }) => type === provider)
  if (!metadata || isLocalServer(metadata.type)) return undefined
  return metadata.api.keyURL ?? (metadata.url || undefined)
}
