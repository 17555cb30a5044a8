// The only settings that agents may make, and that remain in a repository that an agent brings in. All of them are data: none makes git
// start a program, read other settings, write elsewhere, or send a token to another address. `*` stands for any name.

const FREE = [
  'advice.*',
  'apply.*',
  'author.email',
  'author.name',
  'blame.*',
  'branch.*.description',
  'branch.*.merge',
  'branch.*.rebase',
  'branch.autosetupmerge',
  'branch.autosetuprebase',
  'branch.sort',
  'checkout.*',
  'clean.requireforce',
  'color.*',
  'column.*',
  'commit.cleanup',
  'commit.status',
  'commit.verbose',
  'committer.email',
  'committer.name',
  'core.abbrev',
  'core.autocrlf',
  'core.bare',
  'core.bigfilethreshold',
  'core.checkstat',
  'core.commitgraph',
  'core.compression',
  'core.eol',
  'core.filemode',
  'core.ignorecase',
  'core.logallrefupdates',
  'core.longpaths',
  'core.precomposeunicode',
  'core.preloadindex',
  'core.quotepath',
  'core.repositoryformatversion',
  'core.safecrlf',
  'core.sparsecheckout',
  'core.sparsecheckoutcone',
  'core.symlinks',
  'core.trustctime',
  'core.untrackedcache',
  'core.whitespace',
  'diff.algorithm',
  'diff.colormoved',
  'diff.colormovedws',
  'diff.context',
  'diff.ignoresubmodules',
  'diff.indentheuristic',
  'diff.interhunkcontext',
  'diff.mnemonicprefix',
  'diff.noprefix',
  'diff.relative',
  'diff.renamelimit',
  'diff.renames',
  'diff.submodule',
  'diff.wordregex',
  'diff.*.binary',
  'diff.*.xfuncname',
  'extensions.objectformat',
  'extensions.partialclone',
  'extensions.refstorage',
  'extensions.worktreeconfig',
  'feature.*',
  'fetch.all',
  'fetch.fsckobjects',
  'fetch.output',
  'fetch.parallel',
  'fetch.prune',
  'fetch.prunetags',
  'fetch.recursesubmodules',
  'fetch.writecommitgraph',
  'format.pretty',
  'gc.auto',
  'gc.autodetach',
  'gc.autopacklimit',
  'gc.packrefs',
  'gc.pruneexpire',
  'gc.reflogexpire',
  'gc.reflogexpireunreachable',
  'gc.writecommitgraph',
  'grep.*',
  'http.lowspeedlimit',
  'http.lowspeedtime',
  'http.postbuffer',
  'http.version',
  'i18n.*',
  'index.*',
  'init.defaultbranch',
  'lfs.repositoryformatversion',
  'log.*',
  'maintenance.auto',
  'maintenance.strategy',
  'merge.conflictstyle',
  'merge.ff',
  'merge.log',
  'merge.renamelimit',
  'merge.renames',
  'merge.stat',
  'merge.verbosity',
  'notes.*',
  'pack.compression',
  'pack.depth',
  'pack.threads',
  'pack.window',
  'pack.windowmemory',
  'pull.ff',
  'pull.rebase',
  'push.autosetupremote',
  'push.default',
  'push.followtags',
  'push.recursesubmodules',
  'push.useforceifincludes',
  'rebase.abbreviatecommands',
  'rebase.autosquash',
  'rebase.autostash',
  'rebase.backend',
  'rebase.forkpoint',
  'rebase.missingcommitscheck',
  'rebase.rebasemerges',
  'rebase.reschedulefailedexec',
  'rebase.stat',
  'rebase.updaterefs',
  'receive.denycurrentbranch',
  'receive.denydeletes',
  'receive.denynonfastforwards',
  'remote.*.fetch',
  'remote.*.mirror',
  'remote.*.partialclonefilter',
  'remote.*.promisor',
  'remote.*.prune',
  'remote.*.prunetags',
  'remote.*.push',
  'remote.*.skipdefaultupdate',
  'remote.*.tagopt',
  'rerere.*',
  'safe.directory',
  'showbranch.*',
  'stash.*',
  'status.*',
  'submodule.active',
  'submodule.fetchjobs',
  'submodule.propagatebranches',
  'submodule.recurse',
  'submodule.*.active',
  'submodule.*.branch',
  'submodule.*.fetchrecursesubmodules',
  'submodule.*.ignore',
  'submodule.*.shallow',
  'tag.sort',
  'user.email',
  'user.name',
  'user.useconfigonly',
  'versionsort.suffix',
]
/** Keys that may have some values only. */
const BY_VALUE: Readonly<Record<string, (value: string) => boolean>> = {
  'branch.*.pushremote': isPlainAddress,
  'branch.*.remote': isPlainAddress,
  'commit.gpgsign': isOff,
  'core.askpass': (value) => value === '',
  'core.commentchar': isSign,
  'core.commentstring': isSign,
  'core.editor': (value) => /^(?::|cat|false|true)$/.test(value),
  'core.fsmonitor': isOff,
  'core.pager': (value) => /^(?:cat)?$/.test(value),
  'credential.helper': (value) => value === '',
  'remote.*.pushurl': isPlainAddress,
  'remote.*.url': isPlainAddress,
  'remote.pushdefault': isPlainAddress,
  'submodule.*.update': (value) => /^(?:checkout|merge|none|rebase)$/.test(value),
  'submodule.*.url': isPlainAddress,
  'tag.gpgsign': isOff,
}

/** Keys that do no harm but are the person's own choice. */
const PERSONS = [
  'commit.gpgsign',
  'commit.template',
  'core.excludesfile',
  'core.sharedrepository',
  'gui.*',
  'tag.gpgsign',
  'user.signingkey',
]

const matching = (keys: readonly string[]) =>
  new RegExp(`^(?:${keys.map((key) => key.replaceAll('.', '\\.').replaceAll('*', '.+')).join('|')})$`, 's')
const [free, persons] = [FREE, PERSONS].map(matching)
const byValue = Object.entries(BY_VALUE).map(([key, allows]) => ({ key: matching([key]), allows }))

/** Whether an agent may make a setting. */
export function isAllowedSetting(key: string, value: string): boolean {
  const compared = comparedKey(key)
  const rule = byValue.find((each) => each.key.test(compared))
  if (value.includes('\0')) return false
  return rule ? rule.allows(value) : free.test(compared)
}

/** Whether an agent may remove a setting. */
export function isListedKey(key: string): boolean {
  const compared = comparedKey(key)
  return free.test(compared) || byValue.some((each) => each.key.test(compared))
}

/** Whether the person can safely be told to make a setting themselves. */
export const isPersonsChoice = (key: string): boolean => persons.test(comparedKey(key))

/** git ignores the case of the first and the last part of a key. */
export function comparedKey(key: string): string {
  const [first, last] = [key.indexOf('.'), key.lastIndexOf('.')]
  return key.slice(0, first).toLowerCase() + key.slice(first, last) + key.slice(last).toLowerCase()
}

/** A path, a remote's name, or an address that git itself opens. `x::y` would start the program `git-remote-x`. */
function isPlainAddress(value: string): boolean {
  const [, scheme] = /^([a-z][\w+.-]*):\/\//i.exec(value) ?? []
  const isKnown = scheme === undefined || /^(?:file|git|https?|ssh|git\+ssh|ssh\+git)$/i.test(scheme)
  return isKnown && !/^-|^[\w+.-]*::|\p{Cc}/u.test(value)
}

/** A word would begin the comments in a rebase's list of steps, and git takes `exec` there as a program to run. */
function isSign(value: string): boolean {
  return /^(?:auto|[^\p{L}\p{N}\s]+)$/u.test(value)
}

function isOff(value: string): boolean {
  return /^(?:false|no|off|0|)$/i.test(value)
}
