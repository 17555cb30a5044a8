/*
 * Checks the label for each mix of facts: a purpose replaces everything else, an empty one counts
 * as missing, and the usual port is left out.
 */
import { expect, test } from 'vitest'
import { instanceLabel, USUAL_DEBUG_PORT, type InstanceFacts } from './instance-label.ts'

test.each<[InstanceFacts, string]>([
  [{ drivePurpose: 'Try the editor', worktree: 'main' }, 'Try the editor'],
  [{ worktree: 'main', userData: 'second', debugPort: USUAL_DEBUG_PORT }, 'main/second'],
  [{ userData: 'second', debugPort: 9333 }, 'second 9333'],
  [{ drivePurpose: '', debugPort: 9333 }, '9333'],
  [{}, ''],
])('%j is called "%s"', (facts, label) => {
  expect(instanceLabel(facts)).toBe(label)
})
