import { constants } from 'node:os'

/** Second names of signals that have a better known one. */
const SIGNAL_ALIASES = new Set(['CLD', 'IOT', 'POLL', 'UNUSED'])
/** They mean stopping; others are for the program to make sense of. */
export const STOP_SIGNALS: ReadonlySet<string> = new Set(['TERM', 'KILL', 'INT', 'QUIT'])

/** The signals of this computer by number, each under one short name. */
export const signalTable: ReadonlyMap<number, string> = new Map(
  Object.entries(constants.signals)
    .map(([name, number]): [number, string] => [number, name.slice('SIG'.length)])
    .filter(([, name]) => !SIGNAL_ALIASES.has(name))
    .filter(([number], index, all) => all.findIndex(([other]) => other === number) === index)
    .toSorted(([one], [other]) => one - other),
)

/** The short name for `15`, `TERM`, `term` or `SIGTERM`; "0" for the signal that only asks whether somebody is there. */
export function signalName(specification: string): string | undefined {
  if (/^\d+$/.test(specification)) return Number(specification) === 0 ? '0' : signalTable.get(Number(specification))
  const name = specification.toUpperCase().replace(/^SIG/, '')
  return signalNumber(name) === undefined ? undefined : name
}

export const signalNumber = (name: string): number | undefined => [...signalTable].find(([, known]) => known === name)?.[0]
