import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { foundationBlock } from './foundation.ts'

test('the foundation of the page skill is its fonts, styles and script, or nothing', async () => {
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

test('the page skill adds this foundation to a page, and replaces an earlier one', async () => {
  const registry = path.resolve(import.meta.dirname, '../../../resources/registry')
  const foundation = await foundationBlock(registry)
  const page = path.join(mkdtempSync(path.join(tmpdir(), 'page-')), 'page.html')
  const write = () => execFileSync(process.execPath, [path.join(registry, 'skills/tesselwick-page/page.mjs'), page])
  writeFileSync(page, '<!-- tesselwick-page --><head><title>A</title>')
  write()
  const written = readFileSync(page, 'utf8')
  expect(written).toBe(`<!-- tesselwick-page --><head>\n${foundation}<title>A</title>`)
  writeFileSync(page, written.replace('--paper', '--earlier'))
  write()
  expect(readFileSync(page, 'utf8')).toBe(written)
})
