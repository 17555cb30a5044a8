import type { PermissionAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'

/** Sorts asks in the order in which they are shown: first those that can be answered on this computer, then the others. */
export const asksInTurn = <Ask extends Pick<PermissionAsk, 'answerable'>>(asks: readonly Ask[]): Ask[] => [
  ...asks.filter(({ answerable }) => answerable),
  ...asks.filter(({ answerable }) => !answerable),
]
