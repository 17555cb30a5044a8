import { comparedPath, isAtOrIn, NETWORK_SHARES, wayBelow } from '@tesselwick/shared/host-path-within.ts'
import type { FolderOperation, Level, Reach, Rule, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { seenFrom, pathModuleFor, THIS_SYSTEM, type PathSystem } from '../places/host-paths.ts'

/**
 * Whether the agent may read, list or change a path. The shell, the file tools, the sandboxes around programs and the agent's browser all
 * rely on this one answer. It judges the path only as written: whoever follows links must judge their targets too. It asks nobody and
 * changes nothing.
 */
export function reachOf(rules: RuleSet, hostPath: string, operation: FolderOperation, system: PathSystem = THIS_SYSTEM): Reach {
  const { platform } = system
  if (platform === 'win32' && /^.{2}.*:/s.test(comparedPath(hostPath, platform))) return { level: 'never', stream: true }
  const own =
    platform === 'linux' && PROCESS_DATA.test(pathModuleFor(platform).resolve(hostPath))
      ? PROCESS_RULE
      : escapedAppData(rules, hostPath, system)
  if (own) return { level: 'never', rule: own }
  const compiled = compiledRules(rules, system)
  return judge(rules, compiled, comparedForm(hostPath, system), operation)
}

/**
 * The protected places inside a folder, which have their own rules against changes by the agent. Moving the folder, or another one into its
 * place, would escape those rules.
 */
export function heldBelow(rules: RuleSet, folder: string, system: PathSystem = THIS_SYSTEM): Held[] {
  const root = comparedForm(folder, system)
  const { sep } = pathModuleFor(system.platform)
  const inside = compiledRules(rules, system).entries.flatMap((entry) =>
    wayBelow(root, entry.root, sep) && !entry.rule.dotEntries ? [{ at: entry.place, place: entry.place }] : [],
  )
  const through = linksToHeld(rules, system).filter(({ at }) => wayBelow(root, comparedForm(at, system), sep) !== undefined)
  const held = new Map([...through, ...inside].map((one) => [one.at, one]))
  return [...held.values()].filter(({ place }) => reachOf(rules, place, 'write', system).level !== 'allow')
}

/** `at` must stay where it is for the place to remain protected. It is the place itself, or a link on the way to it. */
type Held = { at: string; place: string }

/**
 * Protects more places for everything that already works with these rules. Without this, an agent could change a repository that git has
 * just made before the rules are read again.
 */
export function protectFromNow(rules: RuleSet, places: readonly Rule[]): void {
  if (places.length === 0) return
  ;(rules.rules as Rule[]).push(...places)
  compiledSets.delete(rules)
}

/** The real path of a rule's folder, as far as it can be resolved. */
export const realPlaceOf = (rules: RuleSet, rule: Rule, system: PathSystem = THIS_SYSTEM): string | undefined =>
  compiledRules(rules, system).places.get(rule)

/** The links through which rules find protected places. If one were replaced or removed, the place would be open. */
export function linksToHeld(rules: RuleSet, system: PathSystem = THIS_SYSTEM): Held[] {
  return compiledRules(rules, system).links.filter(({ place }) => reachOf(rules, place, 'write', system).level !== 'allow')
}

/**
 * Through these folders, a program could read the memory, environment and open files of other processes, including this app, and so get
 * past all rules about paths.
 */
const PROCESS_DATA = /^\/proc\/(?:\d+|self|thread-self|kcore|kmsg|kpage\w+|sysrq-trigger)(?:\/|$)/
const PROCESS_RULE: Rule = { level: 'never', path: '/proc/self', source: 'system', appData: true }

/**
 * Which rule wins if several apply to the same folder. A grant opens a place that asks. What the person closed in the settings or said "Not
 * now" to stays closed, whatever was granted before.
 */
function ruleRank({ denied, dotEntries, level, source }: Rule): number {
  // A rule that names the entry itself is more specific.
  if (dotEntries) return -1
  if (source === 'system') return 5
  if (denied) return 4
  if (source !== 'grant' && closes(level)) return 3
  if (source === 'grant') return 2
  return source === 'folder' ? 1 : 0
}

type Entry = {
  rule: Rule
  /** The path of the rule's folder, and the same path in the form used for comparing. */
  place: string
  root: string
}
type Compiled = {
  entries: Entry[]
  /** The winning rule for each folder, and the one for the hidden entries directly in it. */
  folders: Map<string, Entry>
  dotEntries: Map<string, Entry>
  /** Rules that apply only to changes. */
  kept: Map<string, Entry>
  home: Entry
  links: Held[]
  places: Map<Rule, string>
  parentOf: (folder: string) => string
  sep: '/' | '\\'
}

/** Links are resolved once for each rule set. The result is dropped together with it. */
const compiledSets = new WeakMap<RuleSet, WeakMap<PathSystem, Compiled>>()

function compiledRules(rules: RuleSet, system: PathSystem): Compiled {
  let bySystem = compiledSets.get(rules)
  if (!bySystem) compiledSets.set(rules, (bySystem = new WeakMap()))
  let compiled = bySystem.get(system)
  if (!compiled) bySystem.set(system, (compiled = compile(rules, system)))
  return compiled
}

/**
 * Every rule applies to its folder as written and to the folder's real path. But a rule that opens a folder is only followed through links
 * that no chat could have created. Otherwise the agent could replace a folder that it was given with a link to another one, and so gain
 * access to that.
 */
function compile(set: RuleSet, system: PathSystem): Compiled {
  const home = entryOf({ level: 'ask', path: set.home, source: 'system' }, set.home, system)
  const written = set.rules.map((rule) => entryOf(rule, rule.path, system))
  const seen = seenFrom(set.home)
  const real = written.map((entry) => {
    // There can be hundreds of these, which were found without following links.
    const place = entry.rule.isWatched ? entry.place : system.canonical(entry.place, seen)
    if (place === entry.place) return entry
    return place === null ? undefined : entryOf(entry.rule, place, system)
  })
  const closing = real.flatMap((entry, index) => (entry && entry !== written[index] && !opens(entry.rule) ? [entry] : []))
  const sure = indexed([...written, ...closing], home, system)
  const couldBePlanted = (link: string) => {
    const folder = pathModuleFor(system.platform).dirname(link)
    if (judge(set, sure, comparedForm(link, system), 'write').level === 'never') return false
    if (set.changeable?.some((changeable) => isAtOrIn(changeable, folder, system.platform))) return true
    return judge(set, sure, comparedForm(folder, system), 'write').level === 'allow'
  }
  const entries = written.flatMap((entry, index) => {
    const followed = real[index]
    if (!followed || followed.root === entry.root) return [entry]
    return opens(entry.rule) && system.linksOn(entry.rule.path).some(couldBePlanted) ? [entry] : [entry, followed]
  })
  const links = written.flatMap(({ root, rule }, index) => {
    const followed = real[index]
    if (!followed || followed.root === root || rule.level === 'allow') return []
    return system.linksOn(rule.path).map((at) => ({ at, place: followed.place }))
  })
  const places = new Map(real.flatMap((entry) => (entry ? [[entry.rule, entry.place]] : [])))
  return { ...indexed(entries, home, system), links, places }
}

function indexed(entries: Entry[], home: Entry, { platform }: PathSystem): Compiled {
  const [folders, dotEntries, kept] = [new Map<string, Entry>(), new Map<string, Entry>(), new Map<string, Entry>()]
  for (const entry of entries) {
    const index = entry.rule.keeps ? kept : entry.rule.dotEntries ? dotEntries : folders
    const before = index.get(entry.root)
    if (!before || ruleRank(entry.rule) > ruleRank(before.rule)) index.set(entry.root, entry)
  }
  const { dirname, sep } = pathModuleFor(platform)
  const parentOf = (at: string) => (dirname(at) === at && at.startsWith(NETWORK_SHARES) ? NETWORK_SHARES : dirname(at))
  return { entries, folders, dotEntries, kept, home, links: [], places: new Map(), parentOf, sep }
}

/** Whether a level forbids the agent to change a folder, without any way to ask. */
export const closes = (level: Level): boolean => level === 'never' || level === 'readOnly'
const opens = ({ keeps, level, readable }: Rule) => !keeps && (level === 'allow' || level === 'readOnly' || readable === true)

function entryOf(rule: Rule, place: string, system: PathSystem): Entry {
  return { rule, place, root: comparedForm(place, system) }
}

function judge(set: RuleSet, compiled: Compiled, target: string, operation: FolderOperation): Reach {
  const { home, sep } = compiled
  const decided = deepest(compiled, target, operation)
  // Permission to change a whole disk doesn't include the home folder on it.
  const isTooWide =
    operation === 'write' &&
    decided?.rule.level === 'allow' &&
    decided.root.length < home.root.length &&
    wayBelow(home.root, target, sep) !== undefined
  const rule = isTooWide ? undefined : decided?.rule
  if (!rule) return { level: operation === 'write' ? 'ask' : 'allow' }
  return { level: levelFor(rule, operation, set.dangerouslyAllowEveryFolder), rule }
}

function levelFor(rule: Rule, operation: FolderOperation, everyFolder: boolean): Reach['level'] {
  if (rule.level === 'readOnly') return operation === 'write' ? 'never' : 'allow'
  if (rule.level !== 'ask') return rule.level
  if (operation === 'list' && rule.listed) return 'allow'
  if (operation !== 'write' && rule.readable) return 'allow'
  // Hidden files in the home folder control what the person's programs do, so changing them always needs a yes.
  if (operation === 'write' && (rule.dotEntries || rule.readable)) return 'ask'
  return everyFolder && rule.place !== 'passwords' && !rule.keeps && !rule.denied ? 'allow' : 'ask'
}

/** The rule of the closest folder around a path. A rule for hidden entries counts as one for the entry itself. */
function deepest({ dotEntries, folders, kept, parentOf }: Compiled, target: string, operation: FolderOperation): Entry | undefined {
  for (let at = target; ;) {
    const parent = parentOf(at)
    const own = (operation === 'write' ? kept.get(at) : undefined) ?? folders.get(at)
    const dot =
      dotEntries.size > 0 && at.startsWith('.', parent.length + (/[\\/]$/.test(parent) ? 0 : 1)) ? dotEntries.get(parent) : undefined
    if (own || dot) return dot && (!own || ruleRank(dot.rule) > ruleRank(own.rule)) ? dot : own
    if (parent === at) return undefined
    at = parent
  }
}

/** The rule that closes a path to the app's own data even if backslashes from a shell break up its name. */
function escapedAppData(rules: RuleSet, hostPath: string, system: PathSystem): Rule | undefined {
  const plain = withoutEscapes(hostPath, system.platform)
  if (plain === hostPath) return undefined
  const { rule } = judge(rules, compiledRules(rules, system), comparedForm(plain, system), 'read')
  return rule?.appData ? rule : undefined
}

/** On Windows, a backslash is a separator and escapes nothing. */
export const withoutEscapes = (hostPath: string, platform: NodeJS.Platform = process.platform) =>
  platform === 'win32' ? hostPath : hostPath.replace(/\\(.)/gs, '$1')

/** Brings all spellings that open the same path on a system to one form. */
function comparedForm(hostPath: string, { canonical, platform }: PathSystem): string {
  const paths = pathModuleFor(platform)
  const compared = comparedPath(paths.isAbsolute(hostPath) ? hostPath : paths.resolve(hostPath), platform)
  // Windows has short forms for long names, such as "PROGRA~1".
  const long = platform === 'win32' && /~\d/.test(compared) ? canonical(compared) : null
  return long === null ? compared : comparedPath(long, platform)
}
