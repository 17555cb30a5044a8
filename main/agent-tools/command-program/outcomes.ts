import type { Rendered } from '../capabilities/capability.ts'

/** The result for one of several things that a command was to change. */
export type Outcome = { id: string; failed: boolean; said: string }

/** Prints what was done to standard output, and what failed to standard error. */
export function renderOutcomes(command: string, outcomes: readonly Omit<Outcome, 'id'>[]): Rendered {
  const said = (failed: boolean, prefix = '') =>
    outcomes
      .filter((outcome) => outcome.failed === failed)
      .map((outcome) => `${prefix}${outcome.said}\n`)
      .join('')
  const isWhole = outcomes.length > 0 && !outcomes.some(({ failed }) => failed)
  return { exitCode: isWhole ? 0 : 1, stdout: said(false), stderr: said(true, `${command}: `) }
}

export const outcomesText = (outcomes: readonly Omit<Outcome, 'id'>[]): string => outcomes.map(({ said }) => said).join('\n')
