import { expect, test } from 'vitest'
import { mayImport } from './started-programs.ts'

test.each([
  ['main/files/media/probe.ts', 'node:child_process', false],
  ['packages/desktop/src/system/linux.ts', 'child_process', false],
  ['main/files/media/probe.ts', 'node:fs', true],
  ['packages/shared/src/processes/start-program.ts', 'node:child_process', true],
  ['main/files/media/media.test.ts', 'node:child_process', true],
  ['build/commands/check.ts', 'node:child_process', true],
])('%s may import %s: %s', (file, wanted, may) => expect(mayImport(file, wanted)).toBe(may))
