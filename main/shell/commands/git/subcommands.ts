/**
 * Sorts git's subcommands by what they may do, and tells which of their options take the next
 * word. The two sets share no name, and some subcommands, such as `clone` and `config`, are in
 * neither although they have a list of options. All lists are plain text that one helper splits:
 * the sets once, when the module loads, and an option list anew at each lookup. The helper trims
 * first, because text that starts with a blank would otherwise yield an empty first word.
 */
const words = (text: string) => text.trim().split(/\s+/)

/** Subcommands that change nothing. */
export const READING = new Set(
  words(`annotate blame cat-file check-attr check-ignore check-mailmap check-ref-format cherry count-objects describe diff diff-files
    diff-index diff-tree for-each-ref grep help log ls-files ls-remote ls-tree merge-base name-rev range-diff rev-list rev-parse shortlog
    show show-branch show-ref status var verify-commit verify-pack verify-tag version whatchanged`),
)

/**
 * Subcommands that change a repository, start nothing that their words name, and write no file whose place their words choose. Only these
 * get the right to change it. All others, such as aliases and programs on the PATH, run like any program of the agent.
 */
export const CHANGING = new Set(
  words(`add am apply bisect branch checkout cherry-pick clean commit commit-graph commit-tree fetch fsck gc hash-object maintenance merge
    merge-tree mktag mktree mv notes pack-refs prune prune-packed pull push read-tree rebase reflog remote repack replace rerere reset
    restore revert rm sparse-checkout stage stash submodule switch symbolic-ref tag unpack-objects update-index update-ref
    update-server-info worktree write-tree`),
)

/** The options of each subcommand that take the next word as their value. Without a list, nothing could tell that word from the others. */
const VALUE_OPTIONS: Readonly<Record<string, string>> = {
  '': '-C -c --attr-source --config-env --git-dir --namespace --super-prefix --work-tree',
  add: '--chmod --pathspec-from-file',
  am: '-C -p --directory --exclude --include --patch-format',
  apply: '-C -p --directory --exclude --include',
  archive: '-o --format --output --prefix --remote',
  blame: '-L -S --contents --date --ignore-rev --ignore-revs-file',
  branch: '-u --format --points-at --set-upstream-to --sort',
  checkout: '-B -b --conflict --orphan --pathspec-from-file',
  'cherry-pick': '-X -m --cleanup --mainline --strategy --strategy-option',
  clean: '-e --exclude',
  clone:
    '-b -c -j -o -u --branch --bundle-uri --config --depth --filter --jobs --origin --ref-format --reference --reference-if-able --revision --separate-git-dir --server-option --shallow-exclude --shallow-since --template --upload-pack',
  commit:
    '-C -F -c -m -t --author --cleanup --date --file --fixup --message --pathspec-from-file --reedit-message --reuse-message --squash --template --trailer',
  'commit-tree': '-F -m -p',
  config: '-f --blob --comment --default --file --type --value',
  describe: '--candidates --exclude --match',
  diff: '-G -O -S --diff-filter --output',
  fetch:
    '-j -o --deepen --depth --filter --jobs --negotiation-tip --refmap --server-option --shallow-exclude --shallow-since --upload-pack',
  'format-patch': '-o -v --cover-from-description --from --in-reply-to --output-directory --start-number --subject-prefix --suffix --to',
  grep: '-A -B -C -e -f -m --max-count --max-depth --threads',
  init: '-b --initial-branch --object-format --ref-format --separate-git-dir --template',
  log: '-G -L -S -n --after --author --before --committer --date --diff-filter --exclude --format --glob --grep --max-count --output --since --skip --until',
  'ls-files': '-X -x --exclude --exclude-from --exclude-per-directory --format',
  'ls-remote': '-o --server-option --sort',
  merge: '-F -X -m -s --cleanup --file --into-name --message --strategy --strategy-option',
  notes: '-C -F -c -m --file --message --ref --reedit-message --reuse-message',
  pull: '-X -j -o -s --deepen --depth --filter --jobs --server-option --shallow-exclude --shallow-since --strategy --strategy-option --upload-pack',
  push: '-o --push-option --receive-pack --repo',
  rebase: '-C -X -s -x --empty --exec --onto --strategy --strategy-option --whitespace',
  remote: '-m -t',
  reset: '--pathspec-from-file',
  restore: '-s --conflict --pathspec-from-file --source',
  revert: '-X -m --cleanup --mainline --strategy --strategy-option',
  rm: '--pathspec-from-file',
  'show-branch': '--more',
  stash: '-m --message --pathspec-from-file',
  submodule: '-b -j --branch --depth --jobs --name --reference --summary-limit',
  switch: '-C -c --conflict --create --force-create --orphan',
  'symbolic-ref': '-m',
  tag: '-F -m -u --cleanup --file --format --local-user --message --points-at --sort --trailer',
  'update-index': '--chmod --index-version',
  'update-ref': '-m',
  worktree: '-B -b --expire --reason',
}

/**
 * Parts a list by its dashes: the short options become one string of letters, while the long ones
 * keep their dashes and stay separate. For `diff`, this gives the letters `GOS` and the names
 * `--diff-filter` and `--output`. For `reset`, whose list has no short option, the letters are an
 * empty string.
 */
export function valueOptionsOf(subcommand: string): { letters: string; names: string[] } {
  // A subcommand without a list of its own, such as `status`, gets the options of `log`, so its
  // letters are `GLSn`. The test for an own property matters for a name like `constructor`: a
  // plain lookup would find the function that objects inherit, and splitting that as text would
  // throw.
  const given = words((Object.hasOwn(VALUE_OPTIONS, subcommand) && VALUE_OPTIONS[subcommand]) || VALUE_OPTIONS['log'])
  const names = given.filter((option) => option.startsWith('--'))
  // Only the character after the dash is kept, so a short option in the lists must be one dash and
  // one letter. The rest of a longer one would be lost without an error.
  return { letters: given.flatMap((option) => (option.startsWith('--') ? [] : option[1])).join(''), names }
}
