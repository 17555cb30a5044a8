import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { gitControlFilesIn } from './repositories.ts'

test('git’s settings and hooks are found at the top of a folder and in repositories below it', () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'repositories-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const found = ['.git', 'site/.git', 'clients/ada/2026/letters/.git'].map((name) => path.join(folder, name))
  const left = ['site/inner/.git', 'clients/node_modules/some/.git', 'clients/.cache/some/.git'].map((name) => path.join(folder, name))
  for (const place of [...found, ...left]) mkdirSync(place, { recursive: true })
  expect(new Set(gitControlFilesIn([folder]))).toEqual(new Set(found))
})
