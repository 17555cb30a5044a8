import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { foundationBlock } from './foundation.ts'

test('the page skill’s foundation is its typefaces, styles and script, or nothing', async () => {
  const registry = mkdtempSync(path.join(tmpdir(), 'registry-'))
  expect(await foundationBlock(registry)).toBe('')
  const folder = path.join(registry, 'skills/tesselwick-page/lib')
  mkdirSync(folder, { recursive: true })
  writeFileSync(path.join(folder, 'foundation.css'), 'p {}')
  writeFileSync(path.join(folder, 'foundation.js'), 'go()')
  expect(await foundationBlock(registry)).toMatch(
    /^<link rel="preconnect".+\n<link rel="stylesheet".+\n<style>\np {}\n<\/style>\n<script>\ngo\(\)\n<\/script>$/,
  )
})
