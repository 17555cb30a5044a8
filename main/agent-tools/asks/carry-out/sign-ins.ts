import type { SignInAskRecord } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { AskState } from '@tesselwick/workspace/lib/agent-tools/asks/ask-state.ts'
import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { AppEvent, SignInProgress } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { askedApps } from '../services.ts'
import { closeAsk, type Driving } from './driving.ts'

export const isSignIn = (state: AskState): state is AskState<SignInAskRecord> => state.ask.kind === 'sign-in'

/** Returns a card's rows with the current state of the apps' connections, or undefined when none of the apps is left. */
export async function signInProgress({ apps }: Pick<SignInAskRecord, 'apps'>): Promise<SignInProgress | undefined> {
  const known = askedApps()
  // Without the apps room, keep what the card last said.
  if (!known) return apps
  const rows = await Promise.all(apps.map(({ slug }) => known.progress(slug)))
  const left = rows.flatMap((row) => row ?? [])
  return left.length ? left : undefined
}

/** Updates one of this computer's sign-in cards, and closes it once every app on it is answered. Returns whether anything was written. */
export async function refreshSignIn(
  driving: Driving,
  chatId: ChatId,
  askId: string,
  { event, quiet = false }: { event?: AppEvent; quiet?: boolean } = {},
): Promise<boolean> {
  const { asks, wakes, workspaceRef } = driving
  const state = (await asks.chatAskStates(chatId)).filter(isSignIn).find(({ ask }) => ask.id === askId)
  if (!state?.live || !asks.isOwn(chatId, state.ask)) return false
  const { notOnCard, stage } = state.ask
  const answer = stage.is === 'taken' ? stage.answer : undefined
  const rows = await signInProgress(state.ask)
  if (!rows) {
    const closed = event
      ? await closeAsk(driving, chatId, askId, { kind: 'sign-in', events: [event] }, { answer, quiet })
      : await closeAsk(driving, chatId, askId, { kind: 'left' }, { answer, woken: true })
    return closed !== undefined
  }

  const ofSeveral = (rows.length > 1 || notOnCard !== undefined) && { ...(notOnCard && { notOnCard }), signIns: rows }
  if (event?.event === 'failed' || rows.some(({ standing }) => standing === 'waiting')) {
    const written = await asks.changeAsk(chatId, askId, ({ ask }) =>
      ask.kind === 'sign-in' && ask.stage.is !== 'closed' && !deepEqual(ask.apps, rows) ? { ...ask, apps: rows } : undefined,
    )
    if (event?.event === 'failed') await wakes.wakeChatForApp([event], workspaceRef, chatId, ofSeveral ? { signIns: rows } : {})
    return written !== undefined
  }

  const events = await eventsOf(rows, event)
  const closed = await closeAsk(driving, chatId, askId, { kind: 'sign-in', events, ...ofSeveral }, { answer, apps: rows, quiet })
  return closed !== undefined
}

/** Returns what to tell the chat about a card whose apps are all answered. */
async function eventsOf(rows: SignInProgress, event: AppEvent | undefined): Promise<AppEvent[]> {
  const others = rows.filter(({ slug }) => slug !== event?.slug)
  const told = await Promise.all(
    others.map(async ({ account, name, slug, standing }): Promise<AppEvent> => {
      // A failed app is not a declined one: the person never said that they don't want it.
      const kind = standing === 'waiting' ? 'declined' : standing
      const found = (await askedApps()?.eventOf(slug, kind)) ?? { event: kind, name, slug }
      return kind === 'connected' && account && !found.account ? { ...found, account } : found
    }),
  )
  return event ? [event, ...told] : told
}

/** Returns the rows of the chat's unfinished sign-in cards, or undefined when none waits. */
export async function openSignInsOf({ asks }: Driving, chatId: ChatId): Promise<SignInProgress | undefined> {
  const live = (await asks.chatAskStates(chatId)).filter(isSignIn).filter((state) => state.live)
  const cards = await Promise.all(live.map(async ({ ask }) => (ask.device === asks.device ? signInProgress(ask) : ask.apps)))
  const rows = cards.flatMap((card) => (card?.some(({ standing }) => standing === 'waiting') ? card : []))
  return rows.length ? rows : undefined
}
