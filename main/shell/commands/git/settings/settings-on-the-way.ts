/*
 * Works out, for a command that git runs itself, which settings to change around that run, which
 * arguments to replace and how to tell that git did its part despite a failure. The plan is made
 * before the run, because things like the checked-out branch may be different later. The functions
 * in it look at the repository again when they are called, so that settings follow what git really
 * did. `before` is for the time ahead of the run, `after` for the time behind it, and
 * `inSubmodules` comes last.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { repositoryAt, type Repository } from '../../../paths/repositories.ts'
import { has, valueOf, type GitLine } from '../command-line.ts'
import { isAllowedSetting } from './allowed-settings.ts'
import { branchName, currentBranch, hasBranch, hasReference, remotesIn, upstreamNamed } from './references.ts'
import { withUpstream } from './setting-commands.ts'
import { readSettingsFile } from './settings-file.ts'
import { hasSection, settingsIn, withSectionNamed, withSetting } from './settings-text.ts'

// Some commands also change the repository's settings, such as the branch that a new one follows. git can't write these here, so it does the
// rest, and the app makes the same change.

type Change = (settings: string) => string

type SettingsOnTheWay = {
  /** Replaces the subcommand's arguments. */
  rest?: string[]
  /** Settings for this run only. */
  forRun?: string[]
  /**
   * The file that `before` and `after` are for. Submodules bring their own.
   */
  file: string
  /** What git needs before it starts. */
  before?: Change
  /**
   * Returns the text unchanged if git did nothing that calls for a setting.
   */
  after?: Change
  /** What changes in the settings of submodules after that. */
  inSubmodules?: () => { file: string; change: Change }[]
  /** Whether git did everything except for the settings, although it reports a failure. */
  isDone?: () => boolean
}

/** Called before git runs, since much depends on what is there by then. */
export function settingsOnTheWay(line: GitLine, repository: Repository): SettingsOnTheWay {
  const file = path.join(repository.commonDir, 'config')
  switch (line.subcommand) {
    case 'branch':
      return { file, ...branchSettings(line, repository) }
    case 'checkout':
    case 'switch':
    case 'worktree':
      return { file, ...trackingOf(newBranch(line, repository, readSettingsFile(file)), line, repository) }
    case 'fetch':
    case 'pull':
    case 'push':
      return { file, ...pushedSettings(line, repository) }
    case 'sparse-checkout':
      return sparseSettings(line, repository, file)
    case 'submodule':
      return { file, ...submoduleSettings(line, repository) }
    default:
      return { file }
  }
}

type NewBranch = { name: string; start: string }

/** The branch that a command creates, if it starts from another one. */
function newBranch({ options, subcommand, words }: GitLine, repository: Repository, settings: string): NewBranch | undefined {
  const isWorktree = subcommand === 'worktree'
  if (isWorktree && words[0] !== 'add') return undefined
  const name = valueOf(options, '-b', '-B', '-c', '-C', '--create', '--force-create')
  // `worktree add` has the folder in between: its words are `add`, the folder and the start.
  const start = isWorktree ? words[2] : words[0]
  // Without a start, the branch begins at the current commit and has nothing to track.
  if (start === undefined) return undefined
  if (name !== undefined) return { name, start }
  if (has(options, '-t', '--track')) {
    // The name is what follows the remote: `-t origin/fix/a` creates `fix/a`.
    const remote = remotesIn(settings).find((each) => start.startsWith(`${each}/`))
    return remote === undefined ? undefined : { name: start.slice(remote.length + 1), start }
  }
  // For a name that only a remote has, git creates the branch.
  if (has(options, '-d', '--detach', '--no-guess', '--orphan') || hasBranch(repository, start)) return undefined
  const having = remotesIn(settings).filter((remote) => hasReference(repository, `refs/remotes/${remote}/${start}`))
  // If several remotes have the name, it is unclear which one is meant, so no branch is expected.
  // With `origin` alone, `topic` starts from `origin/topic`.
  return having.length === 1 ? { name: start, start: `${having[0]}/${start}` } : undefined
}

function trackingOf(created: NewBranch | undefined, { options }: GitLine, repository: Repository): { after?: Change } {
  if (!created || has(options, '--no-track')) return {}
  return {
    after(settings) {
      const upstream = upstreamNamed(repository, settings, created.start)
      // A start that is no branch, such as a commit, has no upstream. A local branch, whose remote
      // is `.`, is tracked only if `--track` asks for it.
      const isTracked = upstream && (upstream.remote !== '.' || has(options, '-t', '--track'))
      // Looks for the branch after the run, so that a failed command leaves no settings for it.
      return isTracked && hasBranch(repository, created.name) ? withUpstream(settings, created.name, upstream) : settings
    },
  }
}

function branchSettings(line: GitLine, repository: Repository): Omit<SettingsOnTheWay, 'file'> {
  const { options } = line
  const words = line.words.map(branchName)
  const sectionOf = (name: string) => `branch.${name}`
  if (has(options, '-d', '-D', '--delete')) {
    // Branches of a remote have no section of their own in the settings.
    if (has(options, '-r', '--remotes')) return {}
    const isGone = (name: string) => !hasBranch(repository, name)
    // Checked after the run: of `-D a b`, a branch `b` that git refused to delete keeps its
    // settings.
    return { after: (settings) => words.filter(isGone).reduce((left, name) => withSectionNamed(left, sectionOf(name)), settings) }
  }
  const [isMoved, isCopied] = [has(options, '-m', '-M', '--move'), has(options, '-c', '-C', '--copy')]
  if (!isMoved && !isCopied) return trackingOf(words.length === 2 ? { name: words[0], start: line.words[1] } : undefined, line, repository)
  // A single word is the new name, and the current branch is the old one. That must be read now,
  // because after a rename `HEAD` names the new branch.
  const [from, to] = words.length === 1 ? [currentBranch(repository) ?? '', words[0]] : words
  const wasThere = hasBranch(repository, to)
  return {
    // A rename is done when the new name exists and the old one doesn't. A copy onto a branch that
    // was there already can't be told from a failure, so it doesn't count as done.
    isDone: () => hasBranch(repository, to) && (isCopied ? !wasThere : !hasBranch(repository, from)),
    after: (settings) =>
      isCopied
        ? settingsIn(settings).reduce(
            (changed, { key, value }) =>
              key.startsWith(`${sectionOf(from)}.`)
                ? withSetting(
                    changed,
                    key.replace(sectionOf(from), () => sectionOf(to)),
                    value,
                  )
                : changed,
            settings,
          )
        : withSectionNamed(settings, sectionOf(from), sectionOf(to)),
  }
}

/** `push -u`, and what does the same while fetching. */
function pushedSettings({ options, subcommand, words }: GitLine, repository: Repository): { after?: Change } {
  const current = currentBranch(repository)
  const [given, ...references] = words
  return {
    after(settings) {
      // The last value wins, as in git.
      const valueIn = (key: string) => settingsIn(settings).findLast((each) => each.key === key)?.value
      // With `push.autoSetupRemote`, a push sets the upstream without being asked, but only for a
      // current branch that has none.
      const isAutomatic = subcommand === 'push' && valueIn('push.autosetupremote') === 'true' && !valueIn(`branch.${current}.merge`)
      // `-u` counts for `push` alone, since it means something else to `fetch`.
      if (!has(options, ...(subcommand === 'push' ? ['-u'] : []), '--set-upstream') && !isAutomatic) return settings
      const remote = given ?? valueIn(`branch.${current}.remote`) ?? 'origin'
      // An address may be given in place of a remote's name. A branch can't follow that here.
      if (!remotesIn(settings).includes(remote)) return settings
      return (references.length > 0 ? references : ['HEAD']).reduce((changed, reference) => {
        // `+main:release` gives `main` and `release`, and plain `main` stands for both sides.
        const [from, to = from] = reference.replace(/^\+/, '').split(':')
        const named = (word: string) => (word === 'HEAD' || word === '@' ? (current ?? '') : branchName(word))
        const local = subcommand === 'push' ? named(from) : (current ?? '')
        if (!hasBranch(repository, local)) return changed
        // `push -u origin main:release` makes `main` follow `release`. For a fetch the sides are
        // different: with `main` checked out, `origin dev` makes `main` follow `dev`.
        return withUpstream(changed, local, { remote, merge: `refs/heads/${named(subcommand === 'push' ? to : from)}` })
      }, settings)
    },
  }
}

function sparseSettings({ options, rest, words: [form] }: GitLine, { gitDir }: Repository, common: string): SettingsOnTheWay {
  const own = path.join(gitDir, 'config.worktree')
  // A worktree's own file overrides the shared one, so a change has to go there if it exists.
  const file = existsSync(own) ? own : common
  const [isOn, cone] = ['core.sparsecheckout', 'core.sparsecheckoutcone']
  if (form === 'disable') return { file, isDone: () => true, after: (settings) => withSetting(settings, isOn, 'false') }
  if (form === 'list') return { file }
  const known = settingsIn(readSettingsFile(file)).find(({ key }) => key === cone)?.value
  // An option decides first, then what was set before, then git's default, which is cone mode.
  const isCone = has(options, '--no-cone') ? 'false' : has(options, '--cone') ? 'true' : (known ?? 'true')
  // git would write these options to the settings itself, so they are taken out of its arguments,
  // and the mode is passed for this run instead.
  return {
    file,
    rest: rest.filter((word) => !/^--(?:no-)?(?:cone|sparse-index)$/.test(word)),
    forRun: [`${isOn}=true`, `${cone}=${isCone}`],
    // The mode is kept, so that a later run without the option finds the same one.
    after: (settings) => withSetting(withSetting(settings, isOn, 'true'), cone, isCone),
  }
}

function submoduleSettings(
  { options, words: [form, ...given] }: GitLine,
  { commonDir, workTree = '' }: Repository,
): Omit<SettingsOnTheWay, 'file'> {
  // Read anew at each call, since `submodule add` writes to this file during the run.
  const recorded = () => settingsIn(readSettingsFile(path.join(workTree, '.gitmodules')))
  const register =
    (isWanted: (place: string) => boolean): Change =>
    (settings) =>
      recorded().reduce((changed, { key, value }) => {
        const [, name, what] = /^submodule\.([^]+)\.(url|update)$/.exec(key) ?? []
        const place = recorded().find((each) => each.key === `submodule.${name}.path`)?.value ?? ''
        // What is already set stays, so an address that was changed in this repository isn't
        // overwritten by the recorded one.
        const isKnown = settingsIn(changed).some((each) => each.key === key)
        const full = what === 'url' ? fullAddress(value, changed, workTree) : value
        // `.gitmodules` comes with the repository's content, so its values are checked like those
        // of a command. One that isn't allowed is left out without an error.
        return what && !isKnown && isWanted(place) && isAllowedSetting(key, full) ? withSetting(changed, key, full) : changed
      }, settings)
  // `./lib/` becomes `lib`, the form in which paths are recorded.
  const places = given.map((place) => place.replace(/^\.\/|\/$/g, ''))
  // No places means all submodules. `libs` covers `libs/a` but not `libs-old`.
  const isGiven = (place: string) =>
    places.length === 0 || places.some((each) => each === '.' || place === each || place.startsWith(`${each}/`))
  // What was added is recognized by its checkout on disk, not by the words of the command.
  if (form === 'add') return { after: register((place) => existsSync(path.join(workTree, place, '.git'))) }
  // git takes the address from the settings when it updates, so it must be there before the run.
  if (form === 'init' || (form === 'update' && has(options, '--init'))) return { before: register(isGiven) }
  if (form === 'set-url' || form === 'sync') {
    const synced = (settings: string) =>
      recorded().flatMap(({ key, value }) => {
        const section = /^(submodule\.[^]+)\.url$/.exec(key)?.[1]
        const place = recorded().find((each) => each.key === `${section}.path`)?.value ?? ''
        const url = fullAddress(value, settings, workTree)
        // Submodules that were never registered are passed over, as there is no address to bring
        // up to date.
        return section && hasSection(settings, section) && isGiven(place) && isAllowedSetting(key, url) ? [{ key, place, url }] : []
      })
    return {
      isDone: () => true,
      after: (settings) => synced(settings).reduce((changed, { key, url }) => withSetting(changed, key, url), settings),
      inSubmodules: () =>
        synced(readSettingsFile(path.join(commonDir, 'config'))).flatMap(({ place, url }) => {
          const inside = repositoryAt(path.join(workTree, place))
          // A folder without a checkout can lead to the outer repository, whose own `origin` must
          // not be changed. The submodule's git folder also has to lie within this one's, as in
          // `.git/modules/lib`.
          if (!inside || inside.commonDir === commonDir || !isAtOrIn(commonDir, inside.commonDir)) return []
          return { file: path.join(inside.commonDir, 'config'), change: (own) => withSetting(own, 'remote.origin.url', url) }
        }),
    }
  }
  if (form !== 'deinit') return {}
  return {
    after: (settings) =>
      recorded().reduce((left, { key, value }) => {
        const section = /^(submodule\.[^]+)\.path$/.exec(key)?.[1]
        // A submodule whose checkout is still there keeps its section, so one that git refused to
        // clear stays registered.
        const isLeft = !section || !hasSection(left, section) || existsSync(path.join(workTree, value, '.git'))
        return isLeft ? left : withSectionNamed(left, section)
      }, settings),
  }
}

/** `./` and `../` stand for places beside the address from which the repository came. */
function fullAddress(address: string, settings: string, workTree: string): string {
  // Without an `origin`, the repository's own folder is the starting point. A slash at the end is
  // dropped, or the first `../` would remove only that.
  let from = (settingsIn(settings).find(({ key }) => key === 'remote.origin.url')?.value ?? workTree).replace(/\/$/, '')
  let left = address
  if (!/^\.\.?\//.test(address)) return address
  for (let step; (step = /^\.\.?\//.exec(left)?.[0]); left = left.slice(step.length))
    if (step === '../') from = from.replace(/[/:][^/:]*$/, '')
  // From `/srv/team/app`, `../../lib` goes to `/srv/team`, then to `/srv`, and gives `/srv/lib`. A
  // `./` removes nothing. A colon also ends a piece, so `host:app` with `../lib` gives `host/lib`.
  return `${from}/${left}`
}
