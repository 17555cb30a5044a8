import { z } from 'zod'
import { PendingProblemSchema, type PendingProblem } from '../../../src/shared/problem-reports/reports.ts'
import { publisher } from '../../base/publisher.ts'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import { diagnosticsFolder } from '../exceptions/environment.ts'

const ProblemsStoreSchema = z.object({ problems: z.array(PendingProblemSchema).default([]) })
type ProblemsStore = SettingsStore<z.infer<typeof ProblemsStoreSchema>>

let opened: ProblemsStore | undefined

/** Crashes and hangs of earlier runs that the person has neither reported nor dismissed. */
function getProblemsStore(): ProblemsStore {
  if (!opened) {
    opened = createSettingsStore({
      folder: diagnosticsFolder(),
      name: 'pending-problems',
      schema: ProblemsStoreSchema,
      title: 'the pending problems',
    })
    opened.onChange(() => publisher.publish('problems.updated', null))
  }
  return opened
}

export const listPendingProblems = (): readonly PendingProblem[] => getProblemsStore().get('problems')

export const writePendingProblems = (problems: readonly PendingProblem[]): void => getProblemsStore().set('problems', [...problems])

export function clearPendingProblem(fingerprint: string): void {
  writePendingProblems(listPendingProblems().filter((problem) => problem.fingerprint !== fingerprint))
}

/** Adds a problem. One that recurs at every launch stays a single entry in the same place, with a count. */
export function addPendingProblem(problem: Omit<PendingProblem, 'count' | 'firstAt'>): void {
  const problems = listPendingProblems()
  const known = problems.find(({ fingerprint }) => fingerprint === problem.fingerprint)
  const added = { ...problem, count: (known?.count ?? 0) + 1, firstAt: known?.firstAt ?? problem.lastAt }
  writePendingProblems(known ? problems.map((each) => (each === known ? added : each)) : [...problems, added])
}
