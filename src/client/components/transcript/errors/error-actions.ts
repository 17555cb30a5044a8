import { isAuto, OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { MessageError, RecordedModel } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { RunAgainOptions } from '../contexts.ts'

export type ErrorAction = { label: string; run: () => void }

export type ErrorActionOptions = Pick<MessageError, 'classification' | 'kind'> & {
  /** The type of the provider that failed. */
  provider?: string
  /** A model to offer in place of the one that failed. */
  switchTo?: Pick<RecordedModel, 'name' | 'providerId' | 'uri'>
  chooseModel?: () => void
  logIn?: () => void
  onModelChange?: (modelURI: string) => void
  onRunAgain?: (options?: RunAgainOptions) => void
  openProviderSettings?: () => void
  /** Signs in to the person's own account again. */
  signIn?: ErrorAction
}

const SIGN_IN_ACCOUNTS: ReadonlySet<string> = new Set(['chatgpt-account', 'claude-account', 'grok-account'])

/** What the person can do about a failure, most useful first. Leaves out what the surrounding screen can't do. */
export function errorActions(options: ErrorActionOptions): ErrorAction[] {
  const { chooseModel, classification, kind, logIn, onModelChange, onRunAgain, openProviderSettings, provider, signIn, switchTo } = options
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
  if (classification === 'usage-limit') return [...changeModel, ...tryAgain, ...settings]
  if (classification === 'content-policy') return [...changeModel, ...tryAgain]
  if (classification !== 'auth' && kind !== 'api-key') return [...tryAgain, ...changeModel]
  if (provider === OUR_MODELS.providerType) return [...offer('Log in', logIn), ...tryAgain, ...changeModel]
  if (provider !== undefined && SIGN_IN_ACCOUNTS.has(provider) && signIn) return [signIn, ...tryAgain, ...changeModel]
  return [...settings, ...tryAgain, ...changeModel]
}
