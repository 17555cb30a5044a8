import { isDeepStrictEqual } from 'node:util'
import { joint } from '@tesselwick/shared/joint.ts'
import type { PermissionSettings, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { hearDisks } from '../../base/disks/silent-disks.ts'
import { followMoves, type Move } from '../../base/files/moves.ts'
import { publisher } from '../../base/publisher.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { statsAt } from '../places/host-paths.ts'
import { makeRulesAnew, standingRules, type StandingRules } from '../rules/standing-rules.ts'
import { UnreadablePermissionsError, updatePermissionSettings } from '../settings.ts'
import { mayConcern } from './named-places.ts'
import { allowedPaths, isSameRule, limitsAfter, permissionsAfter } from './permissions-after.ts'

/** Makes a change to what agents may use, and ends programs of theirs that would keep a folder that it closes. */
export const endingPrograms = joint('endingPrograms', (change: () => Promise<unknown>): Promise<unknown> => change())

const capture = captureFor('permissions')

/** Lets the permissions follow whatever the app moves, until the returned function is called. */
export const letPermissionsFollow = (): (() => void) => followMoves({ before: closeAhead, after: follow })

/** The rules that were written for the moves under way. They are removed if a move fails. */
const writtenAhead = new Map<Move, PermissionSettings['folders']>()

/** Closes the new place before anything is there. If that fails, the move is refused. */
async function closeAhead(move: Move): Promise<void> {
  try {
    const now = await rulesConcerned(move)
    if (!now) return
    const limits = limitsAfter(now, move).filter((limit) => !now.settings.folders.some((rule) => isSameRule(rule, limit)))
    if (!limits.length) return
    writtenAhead.set(move, limits)
    // Of two rules for the same folder, the first counts.
    await changePermissions(({ folders, ...others }) => ({ ...others, folders: [...limits, ...folders] }), true)
  } catch (error) {
    writtenAhead.delete(move)
    capture(error)
    throw new Error('what agents may do with it couldn’t be saved for its new place')
  }
}

async function follow(move: Move, undone = false): Promise<void> {
  const written = writtenAhead.get(move) ?? []
  writtenAhead.delete(move)
  const standing = await rulesConcerned(move)
  if (!standing) return
  const { rules, settings } = standing
  // Links on the way to a rule's folder may lead elsewhere now.
  makeRulesAnew()
  const followed = (now: PermissionSettings, made?: RuleSet) =>
    undone ? withoutAhead(now, move, written) : permissionsAfter(now, move, Array.from(writtenAhead.values()).flat(), made)
  const next = followed(settings, rules)
  if (isDeepStrictEqual(next, settings)) return
  const closesAny = allowedPaths(next).length < allowedPaths(settings).length
  await changePermissions((now) => followed(now), closesAny)
}

/** Undefined if nothing can follow. That is also so for a damaged file, which closes everything until the person resets it. */
async function rulesConcerned(move: Move): Promise<StandingRules | undefined> {
  if (!hasWorkspaceConfig()) return undefined
  try {
    const standing = await standingRules()
    if (!mayConcern(standing, move)) return undefined
    await hearDisks()
    return standing
  } catch (error) {
    // A file that only can't be read at the moment has rules that will count again.
    if (error instanceof UnreadablePermissionsError && codeOf(error.cause) === undefined) return undefined
    throw error
  }
}

export async function changePermissions(how: (settings: PermissionSettings) => PermissionSettings, closesAny: boolean): Promise<void> {
  await (closesAny ? endingPrograms()(() => updatePermissionSettings(how)) : updatePermissionSettings(how))
  publisher.publish('preferences.updated', null)
  publisher.publish('projects.changed', null)
}

function withoutAhead(settings: PermissionSettings, move: Move, written: PermissionSettings['folders']): PermissionSettings {
  // Whatever is left of a copy that failed stays closed.
  if (move.kind === 'copied' && statsAt(move.to)) return settings
  return { ...settings, folders: settings.folders.filter((rule) => !written.some((limit) => isSameRule(rule, limit))) }
}
