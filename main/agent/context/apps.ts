import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { AppEvent, ToldApps } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { baselineRecorded } from '../request/baseline.ts'
import { currentChatApps } from '../request/recorded-values.ts'
import { mergeChanges, partsAfter } from './told.ts'

export function lastToldApps(messages: readonly SessionMessage[], sessionId: SessionId): ToldApps | undefined {
  const baseline = baselineRecorded(messages, sessionId, 'apps')
  if (!baseline) return undefined
  return partsAfter(messages, ['appEvent', 'setupChanges'], baseline.writtenAt).reduce<ToldApps>((told, part) => {
    if (part.type === 'data-appEvent') return part.data.apps
    return part.data.told?.apps ? mergeChanges(told, part.data.told.apps) : told
  }, baseline.value)
}

/** Returns what happened to the apps between two readings. Connections are compared only if the same computer made both. */
export function appEventsBetween(before: ToldApps, after: ToldApps): AppEvent[] {
  const web = (app: ToldApps[string]) => (app.web === undefined ? {} : { web: app.web })
  const known = Object.entries(before).flatMap(([slug, was]): AppEvent[] => {
    const now = Object.hasOwn(after, slug) ? after[slug] : undefined
    if (!now) return [{ event: 'removed', name: was.name, slug }]
    const isSameComputer = was.device === now.device
    if (isSameComputer && was.connected && !now.connected) return [{ event: 'disconnected', name: now.name, slug, ...web(now) }]
    const isChanged = was.fingerprint !== now.fingerprint && (!isSameComputer || was.connected === now.connected)
    return isChanged ? [{ event: 'changed', name: now.name, slug }] : []
  })
  const fresh = Object.entries(after).flatMap(([slug, now]): AppEvent[] => {
    const was = Object.hasOwn(before, slug) ? before[slug] : undefined
    if (!now.connected) return was ? [] : [{ event: 'added', name: now.name, slug }]
    const isNews = !was || (was.device === now.device && !was.connected)
    return isNews ? [{ event: 'connected', name: now.name, slug, ...web(now) }] : []
  })
  return [...known, ...fresh]
}

/** Whether the apps that the session was told of are those of another computer. */
function toldOnOtherComputer(told: ToldApps, current: ToldApps): boolean {
  const here = Object.values(current).at(0)?.device ?? thisDevice()
  const devices = Object.values(told).map(({ device }) => device)
  return devices.length > 0 && devices.every((device) => device !== here)
}

/** Tells of changes that the person made to apps elsewhere, with their next message. */
export const detectChatAppChanges: ContextPartMaker = async ({ history, sessionId }) => {
  const told = lastToldApps(history, sessionId)
  const apps = told && (await currentChatApps())
  if (!apps) return []
  const events = appEventsBetween(told, apps)
  const otherComputer = toldOnOtherComputer(told, apps)
  if (!events.length && !otherComputer) return []
  return [{ type: 'data-appEvent', data: { apps, carried: true, events, ...(otherComputer && { otherComputer }) } }]
}

/**
 * Returns the note for a chat that asked for apps: the answer, and everything else that changed, so that the next message needn't repeat
 * it.
 */
export async function appWakeNote({
  events,
  history,
  sessionId,
}: {
  events: readonly AppEvent[]
  history: readonly SessionMessage[]
  sessionId: SessionId
}): Promise<Pick<DataParts['appEvent'], 'apps' | 'events' | 'otherComputer'>> {
  const told = lastToldApps(history, sessionId)
  const apps = (await currentChatApps()) ?? {}
  const answered = new Set(events.map(({ slug }) => slug))
  const since = told ? appEventsBetween(told, apps).filter(({ slug }) => !answered.has(slug)) : []
  const otherComputer = told !== undefined && toldOnOtherComputer(told, apps)
  return { apps, events: [...events, ...since], ...(otherComputer && { otherComputer }) }
}

/** Returns the changes that a turn itself made to apps, so that its chat isn't told of them. */
export async function appsToldByTurn({
  names,
  told,
}: {
  names: readonly string[]
  told: ToldApps | undefined
}): Promise<Record<string, ToldApps[string] | null> | undefined> {
  if (!names.length || !told) return undefined
  const current = (await currentChatApps()) ?? {}
  const own = (apps: ToldApps) => Object.entries(apps).filter(([, { name }]) => names.includes(name))
  return Object.fromEntries([...own(told).map(([slug]) => [slug, null]), ...own(current)])
}
