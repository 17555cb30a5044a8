import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { AppEvent, NotOnCard, SignInProgress, ToldApps } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { shellQuoted } from '@tesselwick/shared/shell-quoted.ts'
import { line, systemNote } from '../../../base/turns/system-note.ts'

// Tells news about the workspace's apps: connections, changes, and the state of a sign-in card.

export function appEventModelNote({ apps, carried: rides, events, notOnCard, otherComputer, signIns }: DataParts['appEvent']): string {
  // Connections differ between computers, so on another one only the results of asks are news.
  const told = otherComputer ? events.filter(({ event, signIn }) => signIn || event === 'declined' || event === 'failed') : events
  const lines = told.map(appEventLine)
  if (lines.length) lines.unshift(rides ? 'Apps changed since you were last told:' : 'News of your apps:')
  if (otherComputer) lines.push(...onThisComputer(apps))
  if (signIns) lines.push(signInCardLine(signIns))
  if (notOnCard) lines.push(...notOnCardLines(notOnCard))
  return systemNote`${lines.join('\n')}`
}

function appEventLine(event: AppEvent): string {
  const { detail, name, signIn, slug } = event
  const app = `${line(name)} (${line(slug)})`
  if (signIn) return signInEnded({ name, slug }, signIn, detail)
  const said = detail ? `: ${line(detail)}` : ''
  switch (event.event) {
    case 'added':
      return `- ${app} was added to the workspace. It is not connected yet.`
    case 'changed':
      return `- The setup or the guide of ${app} changed. Read \`tesselwick app guide ${line(slug)}\` before you use it again.`
    case 'connected':
      return `- ${app} is connected.${event.web ? ` You work in it on the web, at ${line(event.web)}.` : ''}${nameIt(event)}`
    case 'declined':
      return `- The user said not now to ${app}. Carry on without it, and ask again only if they bring it up.`
    case 'disconnected':
      return `- ${app} was disconnected. It cannot be used until the user connects it again.`
    case 'failed':
      return `- ${app} could not be connected${said}.`
    case 'removed':
      return `- ${app} was removed from the workspace.`
  }
}

const HEADINGS = { connected: 'Connected', declined: 'Skipped by the user', failed: 'Failed', waiting: 'Still waiting' }
const STANDINGS = ['connected', 'declined', 'failed', 'waiting'] as const

export function signInProgressLine(progress: SignInProgress): string {
  const groups = STANDINGS.flatMap((wanted) => {
    const apps = progress.filter(({ standing }) => standing === wanted)
    const named = apps.map(({ account, name, slug }) => `${line(name)} (${line(slug)})${account ? ` as ${line(account)}` : ''}`)
    return named.length ? [`${HEADINGS[wanted]}: ${named.join(', ')}`] : []
  })
  return `${groups.join('; ')}.`
}

function signInCardLine(progress: SignInProgress): string {
  return progress.some(({ standing }) => standing === 'waiting')
    ? `Your sign-in card as it stands: ${signInProgressLine(progress)} The card shows the user the count, so leave it out; you are woken once more when no app on it is waiting.`
    : `Every app on your sign-in card is answered, and this is the one note it sends: ${signInProgressLine(progress)} Answer it in one message: which apps are connected, as which account where it is named, and which the user skipped.`
}

/** Tells which of the apps named in a call never got a row on its card. */
function notOnCardLines(notOnCard: NotOnCard): string[] {
  return [
    `Never on the card, so not connected: ${notOnCard.length > 1 ? 'apps' : 'an app'} your connect_app call named that could not be asked for:`,
    ...notOnCard.map(({ reason, slug }) => `- ${line(slug)}: ${line(reason)}`),
    'Your reply names each of these as not connected and says what it needs, beside what the card settled; the user has not seen this.',
  ]
}

/** Tells of a sign-in that didn't connect its app. Stopped and expired ones only occur in records of earlier builds. */
export function signInEnded(
  { name, slug }: Pick<AppEvent, 'name' | 'slug'>,
  { ended, web }: NonNullable<AppEvent['signIn']>,
  detail?: string,
): string {
  const app = `${line(name)} (${line(slug)})`
  const said = detail ? `: ${line(detail)}` : ''
  const onCard = "The card now offers signing in on the service's site in Tesselwick's browser, which connects the app when they finish"
  const wait = 'Say so in a line and wait: do not change the app or call connect_app again.'
  switch (ended) {
    case 'canceled':
    case 'expired': {
      const how =
        ended === 'canceled'
          ? `The user stopped signing in to ${app} before it finished.`
          : `The sign-in to ${app} was left unfinished and lapsed.`
      return `- ${how} The card offers signing in on the web or trying again; ask which in a line. For the web: \`${webInsteadCommand(slug, web)}\`, then connect_app. To try again: connect_app as it is.`
    }
    case 'failed':
      return web
        ? `- Signing in to ${app} failed${said}. ${onCard}, or another try. ${wait}`
        : `- Signing in to ${app} failed${said}. ${webInsteadStep(slug)}`
    case 'refused':
      return `- ${app} refused to connect this account directly${said}. That is the service's rule, not the user declining, and trying the same sign-in again meets it again. ${web ? `${onCard}. ${wait}` : webInsteadStep(slug)}`
  }
}

const PLAIN_WORD = /^[\w./:@%+-]+$/
/** Quotes a word for a command that the agent is given, so that text from outside stays one argument. */
export const commandWord = (word: string): string => (PLAIN_WORD.test(word) ? word : shellQuoted(line(word)))

/** Returns the command that turns an app which can't be signed in to into one that is used on the web. */
export const webInsteadCommand = (slug: string, site?: string): string =>
  `tesselwick app new ${commandWord(slug)} --web ${site === undefined ? '<url>' : commandWord(site)} --force`

const webInsteadStep = (slug: string) =>
  `To go on, find the address where people sign in to the service and run \`${webInsteadCommand(slug)}\`, then connect_app: the user signs in on the site, and you work in it there.`

/** Lists this computer's apps for a session that was last told of another computer's. */
function onThisComputer(apps: ToldApps): string[] {
  const named = (wanted: boolean) =>
    Object.entries(apps)
      .filter(([, { connected }]) => connected === wanted)
      .map(([slug, { name }]) => `${line(name)} (${line(slug)})`)
      .join(', ')
  const missing = named(false)
  return [
    'You were last told about apps on another computer. Each computer has its own sign-ins and keys; on this one:',
    `- Connected: ${named(true) || 'none'}.`,
    ...(missing ? [`- Not connected here: ${missing}.`] : []),
  ]
}

/** Follows an app's line. A web app whose account is named by its email address may open at that account's own address. */
export function nameIt({ account, slug, web }: Pick<AppEvent, 'account' | 'slug' | 'web'>): string {
  if (account) return ` It is signed in as ${line(account)}.`
  const command = `\`tesselwick app account ${commandWord(slug)} '<account>'\``
  return web
    ? ` If its account is plain (the page you are on shows it, or the user said it), name it: ${command}. Don't hunt for it.`
    : ` Its account is not named yet: before you reply, ask the service who it is signed in as (most have a call for the current user or workspace) and name it after the workspace, else the email or login: ${command}.`
}
