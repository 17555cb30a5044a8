/*
 * Turns the outcome of a sign-in into words for three surfaces: a title and subtitle for a page,
 * one sentence for a row, and a toast. Each surface has a function that switches on `outcome.kind`
 * and returns undefined where that surface stays silent, so callers must handle that. The
 * functions share the constants and small helpers here, which keeps their wording in step. `now`
 * is passed down to the phrase for the reset time, so a caller can fix the moment the words are
 * relative to. Separate helpers give the texts for the wait before there is an outcome.
 */
import type { ClaudeAccountStatus, ConnectOutcome, ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { typographic } from '../../kit/tools/typographic.ts'
import { CONNECT_NAMES } from './connect-providers.ts'
import { noPlanTitle, outOfUsageLine } from './connect-note.ts'
import { momentOf, whenPhrase } from './when-phrase.ts'

// The texts about the outcome of a sign-in, for each kind of surface. They are undefined for outcomes that a surface doesn't mention.

type PageCopy = { title: string; subtitle: string }
/**
 * `retry` is set only where another attempt makes sense at once: failed, timed out, signed out,
 * and a declined ChatGPT sign-in. A missing plan, a spent allowance and a refused sign-up leave it
 * out.
 */
type ToastCopy = {
  title: string
  description?: string
  isError: boolean
  /** The label of the button that tries again. */
  retry?: string
}
/**
 * `modelName` only matters for the `ready` outcome, so `connectLine`, which is silent then,
 * doesn't read it.
 */
type WordsOptions = { modelName?: string | undefined; now?: Date }

/**
 * Has no full stop because it serves as a title. `connectLine` adds one to make it a sentence.
 */
const NOT_OPEN_YET = 'Tesselwick isn’t open to new accounts yet'
/**
 * Shared by the page and the toast. The single line has a shorter text of its own, as it has no
 * title to lean on.
 */
const CHATGPT_PLAN_OFF = {
  title: 'Tesselwick can’t use your ChatGPT plan yet',
  help: 'Continue with ChatGPT again and allow Tesselwick to use your plan.',
}
/**
 * Without a model name, the sentence falls back to the provider's models in general.
 */
const readyLine = (name: string, modelName: string | undefined) =>
  modelName ? `New chats start with ${modelName}.` : `You can use ${name}’s models in your chats now.`

/** If there is no keyring, no network or a wrong clock, the error's own message says what helps. */
const helpOf = ({ isForPerson, message }: Extract<ConnectOutcome, { kind: 'failed' }>) => (isForPerson ? typographic(message) : undefined)

/** `preparing`: Claude Code is being set up first. `back`: the person has signed in and returned from the browser. */
export function waitingPageCopy(provider: ConnectProvider, stage: 'back' | 'browser' | 'preparing'): PageCopy {
  const name = CONNECT_NAMES[provider]
  switch (stage) {
    case 'back':
      return { title: `You’re signed in to ${name}`, subtitle: `Tesselwick is getting your ${name} account ready.` }
    case 'browser':
      return { title: `Finish signing in to ${name}`, subtitle: `${name} is open in your browser.` }
    // The subtitle names Claude Code whatever `provider` is, so this stage only suits a Claude
    // sign-in.
    case 'preparing':
      return {
        title: `Getting ready to sign in to ${name}`,
        subtitle: 'Tesselwick is setting up Claude Code first. Your browser opens as soon as it’s ready.',
      }
  }
}

/** The text for a page of its own. */
export function connectPageCopy(
  outcome: ConnectOutcome,
  provider: ConnectProvider,
  { modelName, now = new Date() }: WordsOptions = {},
): PageCopy | undefined {
  const name = CONNECT_NAMES[provider]
  switch (outcome.kind) {
    case 'canceled':
      return undefined
    // For ChatGPT, declining is worded as not allowing the use of the plan, so the help asks for
    // that permission. For the others it is worded as an unfinished sign-in.
    case 'declined':
      if (provider === 'chatgpt') return { title: CHATGPT_PLAN_OFF.title, subtitle: CHATGPT_PLAN_OFF.help }
      return { title: `You didn’t finish signing in to ${name}`, subtitle: 'Try again, or choose another way to use AI.' }
    case 'failed':
      return {
        title: `Couldn’t sign in to ${name}`,
        subtitle: helpOf(outcome) ?? 'Something went wrong. Try again, or choose another way to use AI.',
      }
    case 'no-plan':
      return { title: noPlanTitle(name), subtitle: `${noPlanReason(provider)} Upgrade and try again, or choose another way to use AI.` }
    case 'out-of-usage': {
      // "then" needs a time to refer to. `usageLimitReason` parses the same value with `momentOf`
      // and names the time exactly when this succeeds, so the two sentences fit together. Without
      // a readable time, the text says "once it resets".
      const when = momentOf(outcome.resetsAt) ? 'then' : 'once it resets'
      return {
        title: `Your ${name} plan is out of usage`,
        subtitle: `${usageLimitReason(provider, outcome.resetsAt, now)} You can keep going and use it ${when}, or choose another way to use AI now.`,
      }
    }
    case 'ready':
      return {
        title: provider === 'tesselwick' ? 'You’re signed in to Tesselwick' : `${name} is ready to use`,
        subtitle: readyLine(name, modelName),
      }
    case 'sign-up-refused':
      return {
        title: NOT_OPEN_YET,
        subtitle: 'You can still use Tesselwick today with a plan you already pay for, or with your own API key.',
      }
    case 'signed-out':
      return { title: `You’re signed out of ${name}`, subtitle: `Sign in to ${name} again to use your plan here.` }
    case 'timed-out':
      return {
        title: `${name} didn’t answer in time`,
        subtitle: `Tesselwick couldn’t check your ${name} plan. Try again, or choose another way to use AI.`,
      }
  }
}

/** A single sentence under a button or in a row. */
export function connectLine(
  outcome: ConnectOutcome,
  provider: ConnectProvider,
  { now = new Date() }: WordsOptions = {},
): string | undefined {
  const name = CONNECT_NAMES[provider]
  switch (outcome.kind) {
    case 'canceled':
    case 'ready':
      return undefined
    case 'declined':
      return provider === 'chatgpt' ? 'Continue again and allow Tesselwick to use your plan.' : 'You didn’t finish signing in.'
    case 'failed':
      // `helpOf` gives undefined for errors that aren't worded for the person, so their raw
      // message is never shown and the general sentence takes its place.
      return helpOf(outcome) ?? 'Something went wrong. Try again.'
    case 'no-plan':
      return `${noPlanTitle(name)}.`
    case 'out-of-usage':
      return outOfUsageLine(provider, outcome.resetsAt, now)
    case 'sign-up-refused':
      return `${NOT_OPEN_YET}.`
    case 'signed-out':
      return 'You’re signed out. Sign in again.'
    case 'timed-out':
      return `${name} didn’t answer in time. Try again.`
  }
}

/**
 * Unlike `connectLine`, this also reports success. A failure without a helpful message shows just
 * its title, because the description is then left out.
 */
export function connectToast(
  outcome: ConnectOutcome,
  provider: ConnectProvider,
  { modelName, now = new Date() }: WordsOptions = {},
): ToastCopy | undefined {
  const name = CONNECT_NAMES[provider]
  // Empty or undefined texts add no key at all, since spreading them yields nothing. A toast
  // without a retry therefore has no `retry` property, rather than one set to undefined.
  const error = (title: string, description?: string, retry?: string): ToastCopy => ({
    title,
    isError: true,
    ...(description && { description }),
    ...(retry && { retry }),
  })
  switch (outcome.kind) {
    case 'canceled':
      return undefined
    case 'declined':
      // Other providers get no toast after a declined sign-in, although the page and the line do
      // mention it.
      return provider === 'chatgpt' ? error(CHATGPT_PLAN_OFF.title, CHATGPT_PLAN_OFF.help, 'Continue') : undefined
    case 'failed':
      return error(`Couldn’t sign in to ${name}`, helpOf(outcome), 'Try again')
    case 'no-plan':
      return error(noPlanTitle(name), noPlanReason(provider))
    case 'out-of-usage':
      return error(`Your ${name} plan is out of usage`, usageLimitReason(provider, outcome.resetsAt, now))
    case 'ready':
      return {
        title: provider === 'tesselwick' ? 'Signed in to Tesselwick' : `Connected your ${name} account`,
        description: readyLine(name, modelName),
        isError: false,
      }
    case 'sign-up-refused':
      return error(NOT_OPEN_YET, 'You can still use your own ChatGPT, Claude or Grok plan.')
    case 'signed-out':
      return error(`You’re signed out of ${name}`, `Sign in to ${name} again to use your plan here.`, 'Sign in')
    case 'timed-out':
      return error(`${name} didn’t answer in time`, `Tesselwick couldn’t check your ${name} plan. Try again.`, 'Try again')
  }
}

/** The Grok plans that work with the app. */
export const GROK_PLANS = 'Tesselwick only works with paid Grok plans, such as SuperGrok.'

/**
 * Each variant ends with a full stop, because `connectPageCopy` appends another sentence to it.
 */
const noPlanReason = (provider: ConnectProvider): string =>
  provider === 'grok'
    ? `${GROK_PLANS} If you pay through X, link your X account at accounts.x.ai.`
    : `Tesselwick only works with paid ${CONNECT_NAMES[provider]} plans.`

/**
 * A missing or unreadable `resetsAt` isn't an error: the text then names no time.
 */
export function usageLimitReason(provider: ConnectProvider, resetsAt: string | undefined, now = new Date()): string {
  const name = CONNECT_NAMES[provider]
  const resets = momentOf(resetsAt)
  // `whenPhrase` starts with "at" only for a time today, so "at 3:04 PM" becomes "around 3:04 PM",
  // while "tomorrow at 3:04 PM" stays as it is because the pattern is anchored to the start.
  if (resets) return `Your ${name} plan hit its limit, and ${name} says it resets ${whenPhrase(resets, now).replace(/^at /, 'around ')}.`
  return provider === 'chatgpt' ? `${name} isn’t taking more requests from Tesselwick for now.` : `Your ${name} plan hit its limit for now.`
}

/**
 * The order matters: a running download wins over everything else. An undefined status, before
 * anything is known, ends at the text about the browser.
 */
export function claudeWaitingLine(status: ClaudeAccountStatus | undefined): string {
  if (status?.install?.state === 'downloading') return `Getting Claude Code ready, ${downloadedPercent(status.install)}% done`
  return status?.finishing ? 'Connecting your Claude account' : 'Finish signing in to Claude in your browser'
}

/**
 * A total of 0 gives 0 instead of NaN from dividing by zero. Otherwise the share is rounded to a
 * whole number: 1 of 3 bytes gives 33.
 */
export const downloadedPercent = ({ received, total }: { received: number; total: number }): number =>
  total ? Math.round((received / total) * 100) : 0

/** Returns a plan's name as people know it. Providers spell it differently. */
export const planName = (plan: string): string => plan.charAt(0).toUpperCase() + plan.slice(1)
