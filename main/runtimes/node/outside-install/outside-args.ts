import path from 'node:path'
import { isName, isRegistrySpec } from '../registry-packages.ts'

// Decides by the command line which installs may run outside the sandbox.

type Kind = 'install' | 'update' | 'remove' | 'add'

/** pnpm's subcommands that install packages. */
const SUBCOMMANDS: Readonly<Record<string, Kind>> = {
  add: 'add',
  i: 'install',
  install: 'install',
  remove: 'remove',
  rm: 'remove',
  un: 'remove',
  uninstall: 'remove',
  up: 'update',
  update: 'update',
  upgrade: 'update',
}

/** Further subcommands that change `node_modules`. */
const OTHER_CHANGES = new Set(
  'approve-builds ci clean-install dedupe dislink install-test it link ln patch-commit patch-remove prune rb rebuild unlink'.split(' '),
)

/** These look up in the store what is installed. */
const STORE_READERS = new Set(['la', 'licenses', 'list', 'll', 'ls', 'sbom', 'why'])

const FLAGS: Readonly<Record<Kind, readonly string[]>> = {
  add: ['-D', '-E', '-O', '--save-peer', '--offline'],
  install: ['-D', '--frozen-lockfile', '--prod', '--offline'],
  remove: ['-D', '-O'],
  update: ['-D', '-E', '--prod', '--offline'],
}

const kindOf = (subcommand: string | undefined): Kind | undefined =>
  subcommand !== undefined && Object.hasOwn(SUBCOMMANDS, subcommand) ? SUBCOMMANDS[subcommand] : undefined

/** pnpm's options that take the next word as their value. */
const VALUE_OPTIONS = new Set([
  '-C',
  '--dir',
  '-F',
  '--filter',
  '--filter-prod',
  '--loglevel',
  '--prefix',
  '--registry',
  '--reporter',
  '--store-dir',
])

/** pnpm's subcommand. Options may come before it. */
export function pnpmSubcommandOf(args: readonly string[]): string | undefined {
  for (let index = 0; index < args.length; index++) {
    if (VALUE_OPTIONS.has(args[index])) index++
    else if (!args[index].startsWith('-')) return args[index]
  }
  return undefined
}

/** The folder in which pnpm runs. */
export function pnpmFolderOf(args: readonly string[], cwd: string): string {
  const at = args.findIndex((arg) => /^(?:-C|--dir|--prefix)(?:=|$)/.test(arg))
  if (at < 0) return cwd
  const [, given = args[at + 1] ?? ''] = /^[^=]+=(.*)$/s.exec(args[at]) ?? []
  return path.resolve(cwd, given)
}

/** Whether a command line of pnpm installs or removes packages. */
export const installsPackages = (args: readonly string[]): boolean => kindOf(pnpmSubcommandOf(args)) !== undefined

/** What a command line of pnpm does with the store from which the project's modules come. */
export function storeUseOf(args: readonly string[]): 'change' | 'read' | undefined {
  const subcommand = pnpmSubcommandOf(args) ?? ''
  if (kindOf(subcommand) || OTHER_CHANGES.has(subcommand)) return 'change'
  return STORE_READERS.has(subcommand) ? 'read' : undefined
}

/** The arguments for running pnpm outside the sandbox; undefined if the install has to stay inside. */
export function outsideArgs(args: readonly string[], project: string): string[] | undefined {
  const [subcommand, ...rest] = args
  const kind = kindOf(subcommand)
  if (!kind) return undefined
  const packages = rest.filter((arg) => !arg.startsWith('-'))
  if (rest.some((arg) => arg.startsWith('-') && !FLAGS[kind].includes(arg)) || !fits(kind, packages)) return undefined
  return [
    ...args,
    ...(kind === 'remove' ? [] : ['--ignore-scripts', '--ignore-pnpmfile']),
    ...(kind === 'install' ? ['--config.confirm-modules-purge=false'] : []),
    // Otherwise pnpm would look for a project further up, for which no rule was checked.
    '--dir',
    project,
  ]
}

function fits(kind: Kind, packages: readonly string[]): boolean {
  switch (kind) {
    case 'install':
      return packages.length === 0
    case 'update':
      return packages.every(isRegistrySpec)
    case 'remove':
      return packages.length > 0 && packages.every(isName)
    case 'add':
      return packages.length > 0 && packages.every(isRegistrySpec)
  }
}
