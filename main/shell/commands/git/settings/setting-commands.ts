/*
 * Turns the words of a settings command into a function from the old settings text to the new one,
 * together with the file it is for and what the caller has to do afterwards. Nothing is written
 * here. What can be told from the command alone is refused at once, while checks that depend on
 * the settings run inside the returned function and throw a `GitFailure` when it is applied. The
 * change for an upstream is also used for commands that git runs itself.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import type { Repository } from '../../../paths/repositories.ts'
import { has, settingRefusal, valueOf, type GitLine } from '../command-line.ts'
import { comparedKey, isAllowedSetting, isListedKey, isPersonsChoice } from './allowed-settings.ts'
import { branchName, currentBranch, hasBranch, upstreamNamed, type Upstream } from './references.ts'
import { hasSection, settingsIn, withoutSettings, withSectionNamed, withSetting } from './settings-text.ts'

// What `git config`, `git remote` and `git branch -u` change in a repository's settings. The app does this itself, so that no program ever
// needs the right to write them.

/** A failure that git would report in the same way. */
export class GitFailure extends Error {
  override readonly name = 'GitFailure'
  /**
   * The code to end with, as git would. 128 is git's usual code for a fatal error, so other codes
   * are passed explicitly.
   */
  readonly exitCode: number
  constructor(message: string, exitCode = 128) {
    super(message)
    this.exitCode = exitCode
  }
}

/**
 * `change` has to work on the text it is given, not on an earlier reading, because the file may
 * have changed since. If it throws under `changeSettingsFile`, the file stays as it was.
 */
type SettingsChange = {
  file: string
  change: (text: string) => string
  /** Printed after the change. */
  stdout?: string
  /** The references of a remote that was renamed or removed follow it. */
  moved?: { from: string; to?: string }
  /** A remote to fetch from afterwards. */
  fetches?: string
}

/**
 * Whatever is neither `config` nor `remote` is taken for a change of upstream, so callers must
 * pass no other subcommands.
 */
export function settingsChange(line: GitLine, repository: Repository): SettingsChange {
  const file = path.join(repository.commonDir, 'config')
  if (line.subcommand === 'config') return configChange(line, repository, file)
  if (line.subcommand === 'remote') return { file, ...remoteChange(line) }
  return { file, ...upstreamChange(line, repository) }
}

function configChange({ options, words }: GitLine, { gitDir }: Repository, file: string): SettingsChange {
  if (has(options, '--global', '--system'))
    throw new GitFailure(
      'git: settings of the person or the computer can’t be changed here. Leave out --global to set it in this repository.',
      1,
    )
  // `--worktree` counts if this worktree already has a file of its own. Otherwise the setting goes
  // to the file that the worktrees share.
  const own = path.join(gitDir, 'config.worktree')
  const change = changeOfWords(options, words)
  return { file: has(options, '--worktree') && existsSync(own) ? own : file, change }
}

/**
 * `--unset` and `--unset-all` come to the same here, since unsetting removes every value of a key.
 */
const OLD_FORMS: Readonly<Record<string, string>> = {
  '--add': 'add',
  '--append': 'add',
  '--edit': 'edit',
  '--remove-section': 'remove-section',
  '--rename-section': 'rename-section',
  '--unset': 'unset',
  '--unset-all': 'unset',
  '-e': 'edit',
}

function changeOfWords(options: GitLine['options'], given: readonly string[]): (text: string) => string {
  // A first word is taken for a verb if something follows it: `set user.name Ada` has the key
  // `user.name`, and so has `user.name Ada`.
  const isNew = /^(?:edit|remove-section|rename-section|set|unset)$/.test(given[0]) && given.length > 1
  const words = isNew ? given.slice(1) : given
  // An option goes before the verb, so `set --append key value` adds a value instead of replacing
  // one.
  const form = options.flatMap(({ name }) => OLD_FORMS[name] ?? [])[0] ?? (isNew ? given[0] : 'set')
  const [key = '', value = ''] = words
  switch (form) {
    case 'edit':
      throw new GitFailure('git: there is no editor here. Name the setting and its value.', 1)
    case 'remove-section':
    case 'rename-section':
      return (text) => {
        if (!hasSection(text, key)) throw new GitFailure(`fatal: no such section: ${key}`)
        // The settings are checked under the names they will have, since another section can give
        // the same value another effect. Renaming `one` to `two` checks `one.x` as `two.x`.
        // Without a new name, they are checked under their own.
        for (const setting of settingsIn(text))
          if (setting.key.startsWith(`${key}.`))
            check(
              setting.key.replace(key, () => value || key),
              setting.value,
            )
        return withSectionNamed(text, key, form === 'rename-section' ? value : undefined)
      }
    case 'unset': {
      const name = comparedKey(key)
      if (!isListedKey(key)) throw refusalOf(key)
      return (text) => {
        const after = withoutSettings(text, (setting) => setting.key === name)
        // Unchanged text means that no setting had this key. git reports that with code 5 and no
        // message.
        if (after === text) throw new GitFailure('', 5)
        return after
      }
    }
    default: {
      // A key needs a section and a name, with anything but a line break between them:
      // `branch.fix/a.b.merge` passes, `merge` alone doesn't.
      if (!/^[a-z][a-z\d-]*\.(?:[^\n]*\.)?[a-z][a-z\d-]*$/i.test(key)) throw new GitFailure(`error: invalid key: ${key}`, 1)
      // This comes before the general check, which would refuse the same setting without telling
      // how the person can make it.
      if (isPersonsChoice(key) && !isAllowedSetting(key, value))
        throw new GitFailure(`git: ${settingRefusal(key)} The person can run it themselves: git config ${key} ${JSON.stringify(value)}`, 1)
      check(key, value)
      return (text) => withSetting(text, comparedKey(key), value, { isAdded: form === 'add' })
    }
  }
}

function check(key: string, value: string): void {
  if (!isAllowedSetting(key, value)) throw refusalOf(key)
}

const refusalOf = (key: string) => new GitFailure(`git: ${settingRefusal(key)}`, 1)

function remoteChange({ options, words: [form, name = '', ...others] }: GitLine): Omit<SettingsChange, 'file'> {
  const section = `remote.${name}`
  // Runs inside the changes, because whether the remote exists depends on the text at that moment.
  const must = (text: string) => {
    if (!hasSection(text, section)) throw new GitFailure(`error: No such remote '${name}'`, 2)
  }
  // Matches `branch.main.remote` and `branch.main.pushremote` if their value is this remote.
  const isOfRemote = (key: string, value: string) => value === name && /^branch\.[^]+\.(?:push)?remote$/.test(key)
  switch (form) {
    case 'add': {
      const [url = ''] = others
      // The first character can't be a dash, so a name can't pass for an option.
      if (!/^[\w.][\w./-]*$/.test(name) || !url) throw new GitFailure(`fatal: '${name}' is not a valid remote name`)
      check(`${section}.url`, url)
      const branches = options.flatMap((option) => (option.name === '-t' && option.value ? option.value : []))
      const tags = has(options, '--tags') ? '--tags' : has(options, '--no-tags') ? '--no-tags' : undefined
      return {
        change(text) {
          if (hasSection(text, section)) throw new GitFailure(`error: remote ${name} already exists.`, 3)
          const named = withSetting(text, `${section}.url`, url)
          // Without `-t`, the one pattern `*` fetches all branches. `-t main -t dev` gives two
          // entries instead.
          const fetched = withBranches(named, name, branches.length > 0 ? branches : ['*'])
          return tags ? withSetting(fetched, `${section}.tagopt`, tags) : fetched
        },
        ...(has(options, '-f', '--fetch') && { fetches: name }),
      }
    }
    case 'remove':
    case 'rm':
      return {
        change(text) {
          must(text)
          // Has to be read before anything is removed. `branch.main.remote` with this remote as
          // its value yields `branch.main`.
          const branches = settingsIn(text).flatMap(({ key, value }) => (isOfRemote(key, value) ? key.slice(0, key.lastIndexOf('.')) : []))
          // Takes the remote and merge settings from those branches and leaves others, such as a
          // description. The match covers the whole remainder of the key, so `branch.main` doesn't
          // touch `branch.main.x.merge`, whose remainder is `.x.merge`.
          const left = withoutSettings(text, ({ key }) =>
            branches.some((branch) => /^\.(?:merge|(?:push)?remote)$/.test(key.startsWith(branch) ? key.slice(branch.length) : '')),
          )
          return withSectionNamed(left, section)
        },
        moved: { from: name },
      }
    case 'rename': {
      const [to = ''] = others
      if (!/^[\w.][\w./-]*$/.test(to)) throw new GitFailure(`fatal: '${to}' is not a valid remote name`)
      return {
        change(text) {
          must(text)
          if (hasSection(text, `remote.${to}`)) throw new GitFailure(`fatal: remote ${to} already exists.`)
          const fetched = settingsIn(text).flatMap(({ key, value }) => (key === `${section}.fetch` ? value : []))
          const named = withSectionNamed(text, section, `remote.${to}`)
          // The fetch entries are cleared and then added again one by one, because a key can have
          // several values. From `origin` to `up`, `:refs/remotes/origin/` becomes
          // `:refs/remotes/up/`, and an entry that points elsewhere is kept as it is.
          const cleared = withoutSettings(named, ({ key }) => key === `remote.${to}.fetch`)
          const following = fetched.reduce(
            (changed, each) =>
              withSetting(
                changed,
                `remote.${to}.fetch`,
                each.replace(`:refs/remotes/${name}/`, () => `:refs/remotes/${to}/`),
                { isAdded: true },
              ),
            cleared,
          )
          // Branches that followed the old name must follow the new one, or they would name a
          // remote that no longer exists.
          return settingsIn(text).reduce(
            (changed, { key, value }) => (isOfRemote(key, value) ? withSetting(changed, key, to) : changed),
            following,
          )
        },
        moved: { from: name, to },
      }
    }
    case 'set-branches':
      return {
        change(text) {
          must(text)
          // `withBranches` adds to what is there, so the old entries have to go first unless
          // `--add` keeps them.
          const kept = has(options, '--add') ? text : withoutSettings(text, ({ key }) => key === `${section}.fetch`)
          return withBranches(kept, name, others)
        },
      }
    case 'set-url': {
      const key = `${section}.${has(options, '--push') ? 'pushurl' : 'url'}`
      const [url = '', old] = others
      // Deleting only takes an address away, so that address needs no check.
      if (!has(options, '--delete')) check(key, url)
      return {
        change(text) {
          must(text)
          if (has(options, '--delete')) return withoutSettings(text, (each) => each.key === key && each.value === url)
          const left = old === undefined ? text : withoutSettings(text, (each) => each.key === key && each.value === old)
          // Once the old address is gone, the new one is added. Replacing would also affect other
          // addresses of the remote.
          return withSetting(left, key, url, { isAdded: has(options, '--add') || old !== undefined })
        },
      }
    }
    default:
      throw new GitFailure(`error: Unknown subcommand: ${form}`, 129)
  }
}

const withBranches = (text: string, remote: string, branches: readonly string[]) =>
  branches.reduce(
    (changed, branch) =>
      withSetting(changed, `remote.${remote}.fetch`, `+refs/heads/${branch}:refs/remotes/${remote}/${branch}`, { isAdded: true }),
    text,
  )

function upstreamChange({ options, words }: GitLine, repository: Repository): Omit<SettingsChange, 'file'> {
  if (has(options, '--edit-description'))
    throw new GitFailure('git: there is no editor here. Set branch.<name>.description with git config.', 1)
  const branch = branchName(words[0] ?? currentBranch(repository) ?? '')
  if (!hasBranch(repository, branch)) throw new GitFailure(`fatal: branch '${branch}' does not exist`)
  const wanted = valueOf(options, '-u', '--set-upstream-to')
  // Without a wanted upstream, the command is taken as one that drops it.
  if (wanted === undefined) return { change: (text) => withoutUpstream(text, branch) }
  return {
    change(text) {
      // Looked up in the text being changed, since the remotes are listed there. `origin/main`
      // gives the remote `origin` and `refs/heads/main`, a local branch gives the remote `.`.
      const upstream = upstreamNamed(repository, text, wanted)
      if (!upstream) throw new GitFailure(`fatal: the requested upstream branch '${wanted}' does not exist`)
      return withUpstream(text, branch, upstream)
    },
    stdout: `branch '${branch}' set up to track '${wanted}'.\n`,
  }
}

/**
 * git needs both settings to know an upstream, so they are written together.
 */
export const withUpstream = (text: string, branch: string, { merge, remote }: Upstream): string =>
  withSetting(withSetting(text, `branch.${branch}.remote`, remote), `branch.${branch}.merge`, merge)

const withoutUpstream = (text: string, branch: string) =>
  withoutSettings(text, ({ key }) => key === `branch.${branch}.remote` || key === `branch.${branch}.merge`)
