/** Options before the subcommand that take the next word as their value. */
const TAKES_VALUE = new Set(['-C', '-c', '--attr-source', '--config-env', '--git-dir', '--namespace', '--super-prefix', '--work-tree'])

/** The position of the subcommand, or -1. */
export function findSubcommand(args: readonly string[]): number {
  for (let index = 0; index < args.length; index++) {
    if (TAKES_VALUE.has(args[index])) index++
    else if (!args[index].startsWith('-')) return index
  }
  return -1
}
