/*
 * Checks `reachOf` against small rule sets written by hand, with stub path systems in place of the
 * real disk. The platform, the resolved names and the links are all passed in, so Linux, macOS and
 * Windows cases run on one machine. The tables pair a path with the expected level, while the last
 * test gives the stub links and looks at which grants follow them.
 */
import type { FolderOperation, Level, Rule, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { expect, test } from 'vitest'
import type { PathSystem } from '../places/host-paths.ts'
import { reachOf } from './reach.ts'

/** A system without links, and with one short name. */
const system = (platform: NodeJS.Platform): PathSystem => ({
  platform,
  // The `i` flag matters because `reachOf` passes a path already brought to its form for
  // comparing, whose case may differ from what the test wrote.
  canonical: (hostPath) => hostPath.replace(/DOCUME~1/i, 'Documents'),
  linksOn: () => [],
})
/**
 * `more` is spread last, so it can replace the default source, which decides between rules for the
 * same folder.
 */
const folder = (place: string, level: Level, more: Partial<Rule> = {}): Rule => ({ path: place, level, source: 'folder', ...more })
const set = (home: string, rules: Rule[], dangerouslyAllowEveryFolder = false): RuleSet => ({ home, rules, dangerouslyAllowEveryFolder })

/**
 * Three folders have two rules each, to test rank: the grant beats the asking place for Pictures,
 * "Not now" beats the grant for Music, and the system rule beats the grant for skill.
 */
const linux = set('/home/sam', [
  folder('/', 'allow'),
  folder('/home/sam/Documents', 'allow'),
  folder('/home/sam/Documents/Private', 'never'),
  folder('/home/sam/Pictures', 'ask', { source: 'place', place: 'photos' }),
  folder('/home/sam/Pictures', 'allow', { source: 'grant' }),
  folder('/home/sam/Music', 'allow', { source: 'grant' }),
  folder('/home/sam/Music', 'never', { source: 'grant', denied: true }),
  folder('/home/sam/Apps', 'ask', { source: 'place', listed: true }),
  folder('/home/sam/skill', 'readOnly', { source: 'system' }),
  folder('/home/sam/skill', 'allow', { source: 'grant' }),
  folder('/home/sam', 'ask', { dotEntries: true }),
  folder('/home/sam/.tesselwick', 'never', { source: 'system', appData: true }),
  folder('/home/sam/.tesselwick/work', 'allow', { source: 'system' }),
  folder('/home/sam/.ssh', 'ask', { source: 'place', place: 'passwords' }),
])

// `notes.md` in the home folder asks although `/` is allowed, since a rule above the home folder
// doesn't open it to changes; `/srv/notes.md` has no such limit. A backslash closes a path only if
// removing it leads to app data, so `AC\DC.mp3` stays open.
test.each<[string, FolderOperation, string]>([
  ['/home/sam/Documents/a.md', 'write', 'allow'],
  ['/home/sam/Documents/Private/a.md', 'read', 'never'],
  ['/home/sam/Documents/Privately', 'write', 'allow'],
  ['/home/sam/Pictures/a.jpg', 'write', 'allow'],
  ['/home/sam/Music/a.mp3', 'read', 'never'],
  ['/home/sam/Apps', 'list', 'allow'],
  ['/home/sam/Apps/a', 'read', 'ask'],
  ['/home/sam/skill/a', 'read', 'allow'],
  ['/home/sam/skill/a', 'write', 'never'],
  ['/home/sam/.config/a', 'read', 'ask'],
  ['/home/sam/config', 'read', 'allow'],
  ['/home/sam', 'read', 'allow'],
  ['/home/sam/notes.md', 'write', 'ask'],
  ['/srv/notes.md', 'write', 'allow'],
  ['/home/sam/.tessel\\wick/keys', 'read', 'never'],
  ['/home/sam/.tesselwick/work/AC\\DC.mp3', 'write', 'allow'],
  ['/proc/1/environ', 'read', 'never'],
  ['/proc/cpuinfo', 'read', 'allow'],
])('on Linux %s to %s: %s', (hostPath, operation, level) => {
  expect(reachOf(linux, hostPath, operation, system('linux')).level).toBe(level)
})

// Without the rule for `/`, no rule covers `notes.md`, so the setting has nothing to answer and a
// write still asks.
test('"Use folders without asking" answers rules that ask, but not for sign-ins or folders without a rule', () => {
  const open = set(
    '/home/sam',
    linux.rules.slice(1).filter((rule) => !rule.dotEntries),
    true,
  )
  const level = (hostPath: string) => reachOf(open, hostPath, 'write', system('linux')).level
  expect(['Apps/a', '.ssh/id', 'notes.md', 'Documents/Private/a'].map((name) => level(`/home/sam/${name}`))).toEqual([
    'allow',
    'ask',
    'ask',
    'never',
  ])
})

const onMac = set('/Users/sam', [folder('/Users/sam/Secret Café', 'never')])
/**
 * The second rule is for the root above all network shares, where the walk up from
 * `\\server\share` ends.
 */
const onWindows = set('C:\\Users\\sam', [folder('C:\\Users\\sam\\Documents', 'never'), folder('\\\\', 'never')])
test.each<[NodeJS.Platform, string, string]>([
  ['darwin', '/users/SAM/secret café/a', 'never'],
  ['darwin', '/Users/sam/\u017Fecret Cafe\u0301/a', 'never'],
  ['darwin', '/System/Volumes/Data/Users/sam/Secret Café/a', 'never'],
  ['darwin', '/Users/sam/Secret', 'allow'],
  ['win32', 'c:/users/SAM/documents/a.txt', 'never'],
  ['win32', 'C:\\Users\\sam\\DOCUME~1\\a.txt', 'never'],
  ['win32', 'C:\\Users\\sam\\Documents. .\\a.txt', 'never'],
  ['win32', '\\\\?\\C:\\Users\\sam\\Documents\\a.txt', 'never'],
  ['win32', 'C:\\Users\\sam\\notes.txt:hidden', 'never'],
  ['win32', 'C:\\Users\\sam\\notes.txt', 'allow'],
  ['win32', '//server/share/a/b.txt', 'never'],
  ['win32', '\\\\?\\UNC\\server\\share', 'never'],
])('on %s, %s follows the rules of the folder that it names: %s', (platform, hostPath, level) => {
  expect(reachOf(platform === 'win32' ? onWindows : onMac, hostPath, 'read', system(platform)).level).toBe(level)
})

test('a rule that opens a folder only follows links that no chat could have created', () => {
  const links: Record<string, string> = { '/home/sam/work/sub': '/home/sam/Documents', '/home/sam/Linked': '/mnt/disk/Linked' }
  const withLinks: PathSystem = {
    platform: 'linux',
    canonical: (hostPath) => links[hostPath] ?? hostPath,
    linksOn: (hostPath) => (links[hostPath] ? [hostPath] : []),
  }
  const rules = ['/home/sam/work', '/home/sam/work/sub', '/home/sam/Linked'].map((place) => folder(place, 'allow', { source: 'grant' }))
  const places = [folder('/home/sam/Documents', 'ask'), folder('/mnt', 'ask')]
  const level = (given: RuleSet, hostPath: string) => reachOf(given, hostPath, 'read', withLinks).level
  const own = set('/home/sam', [...places, ...rules])
  // `work` is open to changes, so its link `sub` could have been planted and Documents keeps
  // asking. Nothing opens the home folder to changes, so `Linked` is followed to
  // `/mnt/disk/Linked`.
  expect([level(own, '/home/sam/Documents/a'), level(own, '/mnt/disk/Linked/a')]).toEqual(['ask', 'allow'])
  // Another chat may change the folder that contains the link.
  const others = { ...set('/home/sam', [...places, ...rules.slice(1)]), changeable: ['/home/sam/work'] }
  // The grant for `work` is gone here, so only `changeable` keeps the link from being followed.
  // Otherwise the grant for `sub` would outrank the asking rule at Documents and give "allow".
  expect(level(others, '/home/sam/Documents/a')).toBe('ask')
})
