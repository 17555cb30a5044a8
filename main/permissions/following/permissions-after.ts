import path from 'node:path'
import { comparedPath, isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { LevelSchema, type Level, type PermissionSettings, type RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import type { Move } from '../../base/files/moves.ts'
import { movedPath } from '../../base/files/moves/moved-path.ts'
import { isPassingName } from '../../base/files/passing-names.ts'
import { givenPaths, withGiven } from '../grants/given.ts'
import { canonicalizeThroughMissing, statsAt } from '../places/host-paths.ts'
import { rulesFor } from '../rules/folder-rules.ts'
import { closes, reachOf } from '../rules/reach.ts'
import type { StandingRules } from '../rules/standing-rules.ts'

type FolderRule = PermissionSettings['folders'][number]

/**
 * The permissions after something has moved. What limits agents applies at the new place too, also to a copy and in the trash. What the
 * person allowed follows only what they moved themselves, and ends in a closed folder. `ahead` are the rules for other moves under way, whose
 * things may not be there yet. `rules` are those that the settings make, if they are known.
 */
export function permissionsAfter(
  settings: PermissionSettings,
  move: Move,
  ahead: readonly FolderRule[] = [],
  rules: RuleSet = rulesFor({ settings }),
): PermissionSettings {
  const limits = limitsAfter({ settings, rules }, move)
  const takesAlong = move.by === 'person' && (move.kind === 'moved' || move.kind === 'restored')
  const ends =
    takesAlong &&
    allowedPaths(settings).some((place) => placeAfter(place, move) !== undefined) &&
    levelAround({ settings, rules }, move, limits) !== undefined
  /** What was allowed for something else that had this place before must not open what is closed there now. */
  const isOutdated = (place: string) =>
    move.kind !== 'restored' && limits.some((limit) => closes(limit.level) && isAtOrIn(limit.path, place))

  const allowed = <Held extends { path: string }>(held: readonly Held[]) =>
    held.flatMap((one) => {
      const place = placeAfter(one.path, move)
      if (place === undefined) return isOutdated(one.path) ? [] : [one]
      if (!takesAlong) return [one]
      return ends ? [] : [{ ...one, path: place }]
    })
  const denied = <Denial extends { kind: string; target: string }>(denials: readonly Denial[]) =>
    denials.flatMap((denial) => {
      const target = denial.kind === 'folder' && move.kind !== 'trashed' ? placeAfter(denial.target, move) : undefined
      if (target === undefined) return [denial]
      return takesAlong ? [{ ...denial, target }] : [denial, { ...denial, target }]
    })
  const folders = settings.folders.flatMap((rule) => {
    if (rule.level === 'allow') return allowed([rule])
    const isGone = limitedAfter(rule.path, move) !== undefined && (takesAlong || (move.kind === 'moved' && !statsAt(rule.path)))
    return isGone || (hasPassed(rule, move) && ![...ahead, ...limits].some((other) => isSameRule(other, rule))) ? [] : [rule]
  })
  const given = withGiven(settings, allowed)
  // A rule for the trash that was written before the move stays as it is, so that nothing has to be written again.
  const kept = folders.filter((rule) => {
    const limit = limits.find((other) => isSamePlace(other, rule))
    return !limit || (limit.level === rule.level && limit.isPassing && rule.isPassing)
  })
  return {
    ...given,
    folders: [...kept, ...limits.filter((limit) => !kept.some((rule) => isSamePlace(limit, rule)))],
    chats: Object.fromEntries(Object.entries(given.chats).map(([id, held]) => [id, { ...held, denials: denied(held.denials) }])),
  }
}

/** The rules that limit agents in what a move brings to a new place. */
export function limitsAfter(now: StandingRules, move: Move): FolderRule[] {
  const { from, kind, to } = move
  const { rules, settings } = now
  const ofPlaces = rules.rules.filter(({ dotEntries, level, source }) => source === 'place' && !dotEntries && closes(level))
  const brought = [
    ...settings.folders.flatMap(({ isPassing: _isPassing, ...rule }) => {
      const place = rule.level === 'allow' ? undefined : limitedAfter(rule.path, move)
      return place === undefined ? [] : [{ ...rule, path: place }]
    }),
    ...ofPlaces.flatMap(({ level, path: folder }) => {
      const place = placeAfter(folder, move)
      // A computer has only a few of the folders that make up a place.
      return place !== undefined && (statsAt(folder) ?? statsAt(place)) ? [{ addedAt: new Date(), level, path: place }] : []
    }),
  ]
  const isClosedWithFolder =
    kind === 'trashed' && !brought.some((rule) => isSamePlace(rule, { path: to })) && closedLevel(rules, from) === 'never'
  if (isClosedWithFolder) brought.push({ addedAt: new Date(), level: 'never', path: to })
  if (!brought.length) return []

  const around = strictness(levelAround(now, move, brought))
  return brought
    .filter((rule) => {
      if (ofPlaces.some((place) => isSameRule(place, rule))) return false
      if (kind !== 'restored') return strictness(rule.level) >= around
      // The rules of the old place have stayed there.
      return strictness(rule.level) > around && !settings.folders.some((other) => isSamePlace(other, rule))
    })
    .map((rule) => (kind === 'trashed' || isPassingName(path.basename(to)) ? { ...rule, isPassing: true } : rule))
}

/** The level of the closed folder into which something moves, judged without the rules that it brings. */
function levelAround({ rules, settings }: StandingRules, move: Move, brought: readonly FolderRule[]): Level | undefined {
  const isBrought = (rule: FolderRule) => limitedAfter(rule.path, move) !== undefined || brought.some((other) => isSameRule(other, rule))
  const folders = settings.folders.filter((rule) => !isBrought(rule))
  return closedLevel(folders.length === settings.folders.length ? rules : rulesFor({ settings: { ...settings, folders } }), move.to)
}

function closedLevel(rules: RuleSet, place: string): Level | undefined {
  if (reachOf(rules, place, 'read').level === 'never') return 'never'
  return reachOf(rules, place, 'write').level === 'never' ? 'readOnly' : undefined
}

const strictness = (level: Level | undefined) => (level ? LevelSchema.options.indexOf(level) : 0)

/** Where a move took a path; undefined if it wasn't in what was moved. */
function placeAfter(place: string, move: Move): string | undefined {
  const now = movedPath(place, move)
  return now === place ? undefined : now
}

/** The same for a rule that limits agents, which may also name a link to what was moved. */
const limitedAfter = (place: string, move: Move) => placeAfter(place, move) ?? placeAfter(canonicalizeThroughMissing(place) ?? place, move)

export const isSameRule = (one: Pick<FolderRule, 'level' | 'path'>, other: Pick<FolderRule, 'level' | 'path'>): boolean =>
  one.level === other.level && isSamePlace(one, other)

const isSamePlace = (one: { path: string }, other: { path: string }) =>
  comparedPath(one.path, process.platform) === comparedPath(other.path, process.platform)

const hasPassed = (rule: FolderRule, { to }: Move) => isForNothing(rule) || (rule.isPassing === true && isAtOrIn(to, rule.path))

/** Whether a rule was for something that is gone for good. If its folder is gone too, only the disk may be away. */
export const isForNothing = ({ isPassing, path: place }: FolderRule): boolean =>
  isPassing === true && !statsAt(place) && statsAt(path.dirname(place)) !== undefined

/** Everything that the person allowed by its path: in the settings, to chats and to projects. */
export const allowedPaths = (settings: PermissionSettings): string[] => [
  ...settings.folders.flatMap(({ level, path: allowed }) => (level === 'allow' ? [allowed] : [])),
  ...givenPaths(settings),
]
