import { comparedPath, isAtOrIn, wayBelow } from '@tesselwick/shared/host-path-within.ts'
import type { FolderOperation, Level, Reach, Rule, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { seenFrom, pathsOf, THIS_SYSTEM, type PathSystem } from '../places/host-paths.ts'

/**
 * Whether the agent may read, list or change a path: the one answer that the shell, the file tools, the
 * sandboxes around programs and the agent's browser hold to. It judges the path as written; whoever
 * follows links judges where they lead as well. It asks nobody and changes nothing.
 */
export function reachOf(rules: RuleSet, hostPath: string, operation: FolderOperation, system: PathSystem = THIS_SYSTEM): Reach {
  const { platform } = system
  if (platform === 'win32' && /^.{2}.*:/s.test(comparedPath(hostPath, platform))) return { level: 'never', stream: true }
  const own =
    platform === 'linux' && PROCESS_DATA.test(pathsOf(platform).resolve(hostPath)) ? PROCESS_RULE : escapedAppData(rules, hostPath, system)
  if (own) return { level: 'never', rule: own }
  const compiled = compiledRules(rules, system)
  return judge(rules, compiled, comparedForm(hostPath, system), operation)
}

/**
 * What the agent may not change by rules of their own, and what of it lies in a folder. Moving the folder, or another
 * one into its place, would take it out of these rules.
 */
export function heldBelow(rules: RuleSet, folder: string, system: PathSystem = THIS_SYSTEM): Held[] {
  const root = comparedForm(folder, system)
  const { sep } = pathsOf(system.platform)
  const inside = compiledRules(rules, system).entries.flatMap((entry) =>
    wayBelow(root, entry.root, sep) && !entry.rule.dotEntries ? [{ at: entry.place, place: entry.place }] : [],
  )
  const through = linksToHeld(rules, system).filter(({ at }) => wayBelow(root, comparedForm(at, system), sep) !== undefined)
  const held = new Map([...through, ...inside].map((one) => [one.at, one]))
  return [...held.values()].filter(({ place }) => reachOf(rules, place, 'write', system).level !== 'allow')
}

/** `at`: what keeps the place to its rule by staying where it is, the place itself or a link on the rule's way to it. */
type Held = { at: string; place: string }

/** Where a rule's place really is, as far as that can be told. */
export const realPlaceOf = (rules: RuleSet, rule: Rule, system: PathSystem = THIS_SYSTEM): string | undefined =>
  compiledRules(rules, system).places.get(rule)

/** The links by which rules find what the agent may not change: with others in their stead, or none, it would be open. */
export function linksToHeld(rules: RuleSet, system: PathSystem = THIS_SYSTEM): Held[] {
  return compiledRules(rules, system).links.filter(({ place }) => reachOf(rules, place, 'write', system).level !== 'allow')
}

/**
 * Through a process's folder a program reads the memory, the environment and the open files of others,
 * this app among them, past every rule on paths.
 */
const PROCESS_DATA = /^\/proc\/(?:\d+|self|thread-self|kcore|kmsg|kpage\w+|sysrq-trigger)(?:\/|$)/
const PROCESS_RULE: Rule = { level: 'never', path: '/proc/self', source: 'system', appData: true }

/**
 * Which kind of rule decides where several hold the same folder. A grant opens a place that asks; what the
 * person said "Not now" to or closed in the settings stays closed whatever was granted before.
 */
function ruleRank({ denied, dotEntries, level, source }: Rule): number {
  // Whatever names one of these entries knows it better.
  if (dotEntries) return -1
  if (source === 'system') return 5
  if (denied) return 4
  if (source !== 'grant' && closes(level)) return 3
  if (source === 'grant') return 2
  return source === 'folder' ? 1 : 0
}

type Entry = {
  rule: Rule
  /** One spelling of the rule's folder, and the form in which it is compared. */
  place: string
  root: string
}
type Compiled = {
  entries: Entry[]
  /** For each folder the rule that decides it, and the one for the dot entries directly in it. */
  folders: Map<string, Entry>
  dotEntries: Map<string, Entry>
  /** Those that hold only against changes. */
  kept: Map<string, Entry>
  home: Entry
  links: Held[]
  places: Map<Rule, string>
  parentOf: (folder: string) => string
  sep: '/' | '\\'
}

/** Where links lead is looked up once for each rule set, and forgotten with it. */
const compiledSets = new WeakMap<RuleSet, WeakMap<PathSystem, Compiled>>()

function compiledRules(rules: RuleSet, system: PathSystem): Compiled {
  let bySystem = compiledSets.get(rules)
  if (!bySystem) compiledSets.set(rules, (bySystem = new WeakMap()))
  let compiled = bySystem.get(system)
  if (!compiled) bySystem.set(system, (compiled = compile(rules, system)))
  return compiled
}

/**
 * Every rule holds its folder as written and where the folder really is. A rule that opens is followed
 * only through links that no chat could have put there: else the agent could swap a folder it was given
 * for a link to one it was not, and so give itself that one.
 */
function compile(set: RuleSet, system: PathSystem): Compiled {
  const home = entryOf({ level: 'ask', path: set.home, source: 'system' }, set.home, system)
  const written = set.rules.map((rule) => entryOf(rule, rule.path, system))
  const seen = seenFrom(set.home)
  const real = written.map((entry) => {
    const place = system.canonical(entry.place, seen)
    if (place === entry.place) return entry
    return place === null ? undefined : entryOf(entry.rule, place, system)
  })
  const closing = real.flatMap((entry, index) => (entry && entry !== written[index] && !opens(entry.rule) ? [entry] : []))
  const sure = indexed([...written, ...closing], home, system)
  const couldBePlanted = (link: string) => {
    const folder = pathsOf(system.platform).dirname(link)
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
  const { dirname, sep } = pathsOf(platform)
  return { entries, folders, dotEntries, kept, home, links: [], places: new Map(), parentOf: dirname, sep }
}

/** Whether a level keeps the agent from changing a folder, whatever the person is asked. */
export const closes = (level: Level): boolean => level === 'never' || level === 'readOnly'
const opens = ({ keeps, level, readable }: Rule) => !keeps && (level === 'allow' || level === 'readOnly' || readable === true)

function entryOf(rule: Rule, place: string, system: PathSystem): Entry {
  return { rule, place, root: comparedForm(place, system) }
}

function judge(set: RuleSet, compiled: Compiled, target: string, operation: FolderOperation): Reach {
  const { home, sep } = compiled
  const decided = deepest(compiled, target, operation)
  // Leave to change a whole disk is no leave to change the home folder on it.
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
  // What is hidden in the home folder decides what the person's programs do: no switch opens it to changes.
  if (operation === 'write' && (rule.dotEntries || rule.readable)) return 'ask'
  return everyFolder && rule.place !== 'passwords' && !rule.keeps ? 'allow' : 'ask'
}

/** The rule of the closest folder around a path; dot entries count as deep as the entry itself. */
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

/** A path into the app's own data whose name was broken up by a shell's backslashes names it all the same. */
function escapedAppData(rules: RuleSet, hostPath: string, system: PathSystem): Rule | undefined {
  const plain = withoutEscapes(hostPath, system.platform)
  if (plain === hostPath) return undefined
  const { rule } = judge(rules, compiledRules(rules, system), comparedForm(plain, system), 'read')
  return rule?.appData ? rule : undefined
}

/** On Windows a backslash parts names and escapes nothing. */
export const withoutEscapes = (hostPath: string, platform: NodeJS.Platform = process.platform) =>
  platform === 'win32' ? hostPath : hostPath.replace(/\\(.)/gs, '$1')

/** One form for all spellings by which a system opens the same path. */
function comparedForm(hostPath: string, { canonical, platform }: PathSystem): string {
  const paths = pathsOf(platform)
  const compared = comparedPath(paths.isAbsolute(hostPath) ? hostPath : paths.resolve(hostPath), platform)
  // Windows gives long names short ones such as "PROGRA~1".
  const long = platform === 'win32' && /~\d/.test(compared) ? canonical(compared) : null
  return long === null ? compared : comparedPath(long, platform)
}
