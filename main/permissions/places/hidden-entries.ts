import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { pathsOf } from './host-paths.ts'

/**
 * What agents read without a question although it is hidden in the home folder, where everything else asks first. Files with keys that lie
 * in these folders are among the sign-in places, which ask all the same.
 */
const READABLE = [
  // Programs, and what these load as they start.
  '.asdf .bun .cargo .conda .deno .dotnet .elan .fnm .gem .ghcup .goenv .jabba .jbang .jdks .jenv .julia .juliaup .konan .local/bin',
  '.local/include .local/lib .local/opt .nix-defexpr .nix-profile .nodenv .nvm .opam .phpenv .plenv .pyenv .rbenv .rustup .rvm .rye',
  '.sdkman .stack .swiftly .tfenv .virtualenvs .volta .yarn .zvm',
  // What builds and libraries have fetched, beside settings that may hold keys.
  '.bundle/cache .cabal/bin .cabal/packages .cabal/store .cocoapods/repos .composer/vendor .cpanm .gradle/caches .gradle/jdks',
  '.gradle/native .gradle/wrapper .hex/packages .ivy2/cache .ivy2/local .keras .lein/self-installs .m2/repository .m2/wrapper .mix',
  '.nimble/bin .nimble/pkgs .nimble/pkgs2 .npm/_cacache .npm/_npx .nuget/packages .platformio/packages .platformio/penv',
  '.platformio/platforms .pub-cache .sbt/boot .sbt/launchers .u2net',
  // Settings without keys, at which programs fail that may not read them, or do other than for the person.
  '.CFUserTextEncoding .clang-format .clang-tidy .clangd .editorconfig .gitattributes .gitconfig .gitignore .gitignore_global .inputrc',
  '.java .latexmkrc .matplotlib .mavenrc .nanorc .perltidyrc .prettierrc .psqlrc .pylintrc .rubocop.yml .rustfmt.toml .shellcheckrc',
  '.sqliterc .terminfo .tmux.conf .vim .vimrc',
  // Which version of a language holds in all folders below.
  '.java-version .node-version .nvmrc .python-version .ruby-version .tool-versions',
  // How texts and pictures look.
  '.fontconfig .fonts .fonts.conf .icons .magick .themes',
  // Some people keep their home folder in a repository.
  '.git',
].flatMap((names) => names.split(' '))

/** `searchPath`: where the person's programs are found by name. Those in a hidden folder stay readable, the rest of that folder does not. */
export function readableHiddenPlaces(home: string, platform: NodeJS.Platform, searchPath = process.env['PATH'] ?? ''): string[] {
  const paths = pathsOf(platform)
  const ofPrograms = searchPath
    .split(paths.delimiter)
    .filter((folder) => paths.isAbsolute(folder) && hostPathWithin(home, folder, platform)?.startsWith('/.'))
  // Elsewhere it is a place of its own.
  const names = platform === 'win32' ? [...READABLE, '.cache'] : READABLE
  return [...new Set([...names.map((name) => paths.join(home, name)), ...ofPrograms.map((folder) => paths.normalize(folder))])]
}
