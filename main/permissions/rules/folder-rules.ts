import os from 'node:os'
import path from 'node:path'
import { comparedPath, isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type {
  ChatPermissions,
  Level,
  PermissionSettings,
  Rule,
  RuleAsker,
  RuleSet,
} from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { homeDataLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { isOnSilentDisk, silentPlaces } from '../../base/disks/silent-disks.ts'
import type { FolderReach } from '../grants/mounted-folder.ts'
import { gitIgnoreList } from '../places/git-ignore-list.ts'
import { readableHiddenPlaces } from '../places/hidden-entries.ts'
import { homeFolders } from '../places/home-folders.ts'
import { startupPaths } from '../places/closed-to-agents.ts'
import { PLACE_DEFAULTS, placePaths, type Place } from '../places/places.ts'
import { skillSourceRoots } from '../places/skill-folders.ts'
import { chatPermissionsIn, readPermissionSettings } from '../settings.ts'
import { reachOf } from './reach.ts'

type RuleSources = {
  settings: PermissionSettings
  home?: string
  grants?: ChatPermissions['grants']
  /** What the person said "Not now" to in the chat. */
  denials?: ChatPermissions['denials']
  /** Folders that the chat may use without a grant. */
  extraAllows?: string[]
  extraReadOnly?: string[]
}

/** The rules for a chat's shell and tools, from the current settings. */
export function chatRules({
  chatId,
  folders = {},
  ...from
}: Partial<Omit<RuleAsker, 'chatId'>> & { chatId: RuleAsker['chatId'] | typeof WINDOW_ID; folders?: FolderReach }): RuleSet {
  const home = os.homedir()
  const settings = readPermissionSettings()
  const held = chatPermissionsIn(settings, chatId)
  const rules = rulesFor({
    settings,
    home,
    // Every chat may look around in the home folder, but that must not open all of it to changes.
    extraAllows: Object.keys(folders).filter((folder) => path.resolve(folder) !== path.resolve(home)),
    extraReadOnly: skillSourceRoots().flatMap(({ dir, readOnly }) => (readOnly ? [dir] : [])),
    denials: held.denials,
    grants: chatId === WINDOW_ID ? [] : held.grants,
  })
  const answering = { ...rules, rules: withSilentDisks(rules.rules) }
  if (!from.sessionId || chatId === WINDOW_ID) return answering
  return {
    ...answering,
    asker: { chatId: chatId as RuleAsker['chatId'], sessionId: from.sessionId, ...(from.partId && { partId: from.partId }) },
  }
}

/** Whoever touches a disk that doesn't answer waits for ever, so whatever else holds for it, nothing on it can be used. */
function withSilentDisks(rules: readonly Rule[]): readonly Rule[] {
  const silent = silentPlaces()
  if (!silent.length) return rules
  const [there, away] = [false, true].map((isAway) => rules.filter((rule) => isOnSilentDisk(rule.path) === isAway))
  const places = new Set([...silent, ...away.map((rule) => rule.path)])
  return [...there, ...Array.from(places, (place): Rule => ({ level: 'never', path: place, source: 'system', silent: true }))]
}

export function rulesFor({
  settings,
  home = os.homedir(),
  grants = [],
  denials = [],
  extraAllows = [],
  extraReadOnly = [],
}: RuleSources): RuleSet {
  const homes = homeFolders(home)
  const chosen: Rule[] = [
    ...homes.slice(1).map((other): Rule => ({ level: 'readOnly', path: other, source: 'system' })),
    ...withFolderRules(
      homes.flatMap((each) => placeRules(each, settings)),
      settings.folders,
    ),
  ]
  const fixed = extraReadOnly.map((folder): Rule => ({ level: 'readOnly', path: folder, source: 'system' }))
  const { dangerouslyAllowEveryFolder } = settings
  const set = (rules: Rule[]): RuleSet => ({ home, rules, dangerouslyAllowEveryFolder, changeable: changeableFolders(settings, home) })
  // "Not now" doesn't close what the settings open to every chat, and asking again doesn't open what they close.
  const withoutChat = set([...chosen, ...fixed])
  const counts = ({ asksAgain, kind, target }: ChatPermissions['denials'][number]) => {
    if (kind !== 'folder') return false
    const { level, rule } = reachOf(withoutChat, target, 'write')
    const isOpenAnyway = rule?.level === 'allow' && (rule.source === 'folder' || rule.source === 'place')
    return !isOpenAnyway && !(asksAgain && level === 'never')
  }
  return set([
    ...chosen,
    ...grants.map(({ kind, path: granted }): Rule => ({
      level: 'allow',
      path: granted,
      source: 'grant',
      ...(kind === 'file' && { file: true }),
    })),
    ...extraAllows.map((folder): Rule => ({ level: 'allow', path: folder, source: 'grant' })),
    ...fixed,
    ...denials
      .filter(counts)
      .map(({ asksAgain, target }): Rule => ({ level: asksAgain ? 'ask' : 'never', path: target, source: 'grant', denied: true })),
  ])
}

/**
 * A rule for a folder replaces that of a built-in place at the same path. The folder still belongs to the place, so that one with keys, for
 * example, still asks.
 */
function withFolderRules(places: Rule[], folders: PermissionSettings['folders']): Rule[] {
  if (folders.length === 0) return places
  const own = new Set(folders.map((folder) => comparable(folder.path)))
  const replaced = new Map(
    places.flatMap((rule) =>
      rule.source === 'place' && !rule.dotEntries && own.has(comparable(rule.path)) ? [[comparable(rule.path), rule]] : [],
    ),
  )
  return [
    ...places.filter((rule) => replaced.get(comparable(rule.path)) !== rule),
    ...folders.map(({ level, path: folder }): Rule => {
      const place = replaced.get(comparable(folder))?.place
      return { level, path: folder, source: 'folder', ...(place && { place }) }
    }),
  ]
}

const comparable = (folder: string) => comparedPath(path.resolve(folder), process.platform)

/** The rules for one home folder: for files that run at login, and for the system's built-in places. */
function placeRules(home: string, settings: PermissionSettings, platform: NodeJS.Platform = process.platform): Rule[] {
  const places = placePaths(home, platform)
  const documents = places.flatMap(({ formerly = [], id, paths }) => (id === 'documents' ? [...paths, ...formerly] : []))
  return [
    ...startupPaths(home, platform, documents).map((file): Rule => ({ level: 'never', path: file, source: 'system' })),
    ...places.flatMap((place) => rulesOfPlace(place, placeLevel(place.id, settings))),
    // Of two rules with the same level, the first counts: that of the place which is there now.
    ...places.flatMap(({ formerly = [], id }) => {
      const level = placeLevel(id, settings)
      return formerly.map((folder): Rule => ({ level: level === 'allow' ? 'ask' : level, path: folder, source: 'place', place: id }))
    }),
    ...hiddenRules(home, placeLevel('appFiles', settings), platform),
  ]
}

export const placeLevel = (id: Place['id'], { places }: PermissionSettings) =>
  (id === 'output' ? undefined : places[id]) ?? PLACE_DEFAULTS[id]

function rulesOfPlace(place: Place, level: Rule['level']): Rule[] {
  const listed = place.listed && level === 'ask'
  const rules = (folders: string[] | undefined, at: Rule['level'], more?: Partial<Rule>) =>
    (folders ?? []).map((folder): Rule => ({ level: at, path: folder, source: 'place', place: place.id, ...more }))
  return [
    ...rules(place.paths, level, listed ? { listed } : {}),
    ...(listed ? rules(place.unlisted, level) : []),
    ...rules(place.closedUnlessAllowed, level === 'allow' ? 'allow' : 'never'),
    ...rules(place.readUnlessClosed, level === 'never' ? 'never' : 'readOnly'),
  ]
}

/** Rules for the hidden entries of the home folder. Other programs keep their settings and histories there, and often keys. */
function hiddenRules(home: string, level: Level, platform: NodeJS.Platform): Rule[] {
  const rule = { path: home, source: 'place', place: 'appFiles' } as const
  const ignoreList = gitIgnoreList(home)
  const readable = [...readableHiddenPlaces(home, platform), ...(ignoreList === undefined ? [] : [ignoreList])]
  return [
    { ...rule, dotEntries: true, ...(level === 'allow' ? { level: 'ask', readable: true } : { level }) },
    ...readable.map((place): Rule => ({ ...rule, path: place, level: 'ask', readable: true })),
  ]
}

/** Where agents can or could make links. They can't replace the places in a home folder that have rules of their own. */
function changeableFolders({ chats, onceOpen = [], projects }: PermissionSettings, home: string): string[] {
  const granted = Object.values(chats).flatMap(({ grants }) => grants.flatMap((given) => (given.kind === 'file' ? [] : given.path)))
  const ofProjects = Object.values(projects).flatMap(({ folders }) => folders.map((folder) => folder.path))
  const once = onceOpen.filter((folder) => !isAtOrIn(folder, home))
  return [...new Set([homeDataLayout(home).workDir, ...granted, ...ofProjects, ...once])]
}
