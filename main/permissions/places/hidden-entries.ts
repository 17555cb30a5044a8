import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { pathModuleFor } from './host-paths.ts'

/**
 * Hidden entries of the home folder that agents may read without asking. For all others they have to ask. Files with keys inside these
 * folders are among the sign-in places, which still ask.
 */
const READABLE = [
  // Programs, and what they load at startup.
  '.asdf .bun .cargo .conda .deno .dotnet .elan .fnm .gem .ghcup .goenv .jabba .jbang .jdks .jenv .julia .juliaup .konan .local/bin',
  '.local/include .local/lib .local/opt .nix-defexpr .nix-profile .nodenv .nvm .opam .phpenv .plenv .pyenv .rbenv .rustup .rvm .rye',
  '.sdkman .stack .swiftly .tfenv .virtualenvs .volta .yarn .zvm',
  // Downloads of builds and package managers. Settings beside them may hold keys.
  '.bundle/cache .cabal/bin .cabal/packages .cabal/store .cocoapods/repos .composer/vendor .cpanm .gradle/caches .gradle/jdks',
  '.gradle/native .gradle/wrapper .hex/packages .ivy2/cache .ivy2/local .keras .lein/self-installs .m2/repository .m2/wrapper .mix',
  '.nimble/bin .nimble/pkgs .nimble/pkgs2 .npm/_cacache .npm/_npx .nuget/packages .platformio/packages .platformio/penv',
  '.platformio/platforms .pub-cache .sbt/boot .sbt/launchers .u2net',
  // Settings. Programs that can't read these fail, or behave differently than for the person. Those with a login are sign-in places.
  '.CFUserTextEncoding .clang-format .clang-tidy .clangd .editorconfig .gitattributes .gitconfig .gitignore .gitignore_global .inputrc',
  '.java .latexmkrc .matplotlib .mavenrc .nanorc .perltidyrc .prettierrc .psqlrc .pylintrc .rubocop.yml .rustfmt.toml .shellcheckrc',
  '.sqliterc .terminfo .tmux.conf .vimrc',
  // Vim also keeps there what was edited, for undo and as backups.
  '.vim/after .vim/autoload .vim/bundle .vim/colors .vim/compiler .vim/ftdetect .vim/ftplugin .vim/indent .vim/pack .vim/plugged',
  '.vim/plugin .vim/syntax .vim/vimrc',
  // Files that choose the version of a language for all folders below.
  '.java-version .node-version .nvmrc .python-version .ruby-version .tool-versions',
  // Fonts, icons and themes.
  '.fontconfig .fonts .fonts.conf .icons .magick .themes',
  // Some people keep their home folder in a repository.
  '.git',
].flatMap((names) => names.split(' '))

/**
 * `searchPath` lists the folders of the person's programs. A program folder inside a hidden folder stays readable, but the rest of the
 * hidden folder doesn't.
 */
export function readableHiddenPlaces(home: string, platform: NodeJS.Platform, searchPath = process.env['PATH'] ?? ''): string[] {
  const paths = pathModuleFor(platform)
  const ofPrograms = searchPath
    .split(paths.delimiter)
    .filter((folder) => paths.isAbsolute(folder) && hostPathWithin(home, folder, platform)?.startsWith('/.'))
  // On other systems the cache is a place of its own.
  const names = platform === 'win32' ? [...READABLE, '.cache'] : READABLE
  return [...new Set([...names.map((name) => paths.join(home, name)), ...ofPrograms.map((folder) => paths.normalize(folder))])]
}
