import { isName, isRegistrySpec } from '../registry-packages.ts'

// Which installs may run outside the sandbox, by their command line.

type Kind = 'install' | 'update' | 'remove' | 'add'

/** What pnpm calls its installing subcommands. */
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

const FLAGS: Readonly<Record<Kind, readonly string[]>> = {
  add: ['-D', '-E', '-O', '--save-peer', '--offline'],
  install: ['-D', '--frozen-lockfile', '--prod', '--offline'],
  remove: ['-D', '-O'],
  update: ['-D', '-E', '--prod', '--offline'],
}

const kindOf = (subcommand: string | undefined): Kind | undefined =>
  subcommand !== undefined && Object.hasOwn(SUBCOMMANDS, subcommand) ? SUBCOMMANDS[subcommand] : undefined

/** Options of pnpm that take the next word for their value. */
const VALUE_OPTIONS = new Set(['-C', '--dir', '-F', '--filter', '--filter-prod', '--loglevel', '--registry', '--reporter', '--store-dir'])

/** pnpm's subcommand, which may stand behind options. */
export function subcommandOf(args: readonly string[]): string | undefined {
  for (let index = 0; index < args.length; index++) {
    if (VALUE_OPTIONS.has(args[index])) index++
    else if (!args[index].startsWith('-')) return args[index]
  }
  return undefined
}

/** Whether a command line of pnpm installs or removes packages. */
export const installsPackages = (args: readonly string[]): boolean => kindOf(subcommandOf(args)) !== undefined

/** Whether it adds, updates or removes some of them, and leaves the others as they are. */
export function changesPackages(args: readonly string[]): boolean {
  const kind = kindOf(subcommandOf(args))
  return kind !== undefined && kind !== 'install'
}

/** The arguments for pnpm outside the sandbox, or nothing for those that have to stay inside. */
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
    // Else pnpm looks for a project above this one, where no rule was asked.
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
