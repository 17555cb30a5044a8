/*
 * Compares the skill fingerprints that a session was last told with the current ones, and returns
 * one `data-setupNews` part if a skill is new or differs. The told state starts from the recorded
 * baseline and is carried forward through later notes. Without a baseline, nothing is reported.
 */
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { baselineRecorded } from '../request/baseline.ts'
import { currentSkills } from '../request/recorded-values.ts'
import { mergeChanges, partsAfter } from './told.ts'

type Skills = Record<string, string>

function lastToldSkills(messages: readonly SessionMessage[], sessionId: SessionId): Skills | undefined {
  const baseline = baselineRecorded(messages, sessionId, 'skills')
  if (!baseline) return undefined
  return partsAfter(messages, ['setupChanges', 'setupNews'], baseline.writtenAt).reduce<Skills>((told, part) => {
    // This note carries the full record, which replaces what was known. The other kind carries
    // only changes to merge, where null removes an entry.
    if (part.type === 'data-setupNews') return part.data.told
    return part.data.told?.skills ? mergeChanges(told, part.data.told.skills) : told
  }, baseline.value)
}

/** Returns added and changed skills. Removed ones are left out, because loading one reports that it is gone. */
function changesBetween(told: Skills, now: Skills): DataParts['setupNews']['changes'] {
  const changes = Object.entries(now).flatMap(([key, fingerprint]) => {
    // Only the first colon separates, so `skill:a:b` gives the kind `skill` and the name `a:b`.
    const at = key.indexOf(':')
    const [kind, name] = [key.slice(0, at), key.slice(at + 1)]
    if (kind !== 'skill' || told[key] === fingerprint) return []
    return [{ change: Object.hasOwn(told, key) ? ('changed' as const) : ('added' as const), kind: 'skill' as const, name }]
  })
  return changes.toSorted((one, other) => one.name.localeCompare(other.name))
}

/** Tells of skills that somebody other than this chat added or changed. */
export const createSetupNewsPart: ContextPartMaker = async ({ history, sessionId }) => {
  const known = lastToldSkills(history, sessionId)
  const told = known && (await currentSkills())
  const changes = told ? changesBetween(known, told) : []
  // Stores all current fingerprints, so removed skills leave the known state along with it. A
  // removal alone returns nothing.
  return told && changes.length ? [{ type: 'data-setupNews', data: { changes, told } }] : []
}
