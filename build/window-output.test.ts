import { expect, test } from 'vitest'
import { whyNotShippable } from './window-output.ts'

test.each([
  ['import{a}from"./b.js"', [], ''],
  ['import{readFile}from"node:fs"', [], 'imports a module of Node.js'],
  ['const a=await import("node:fs")', [], 'imports a module of Node.js'],
  ['a()', ['/project/src/client/a.ts', '__vite-browser-external:fs'], '__vite-browser-external:fs'],
  ['new URL(`https://esm.sh/a/fonts/`)', [], 'https://esm.sh/'],
])('reports a built file with %s: %s', (code, modules, told) => {
  expect(whyNotShippable('a.js', code, modules) ?? '').toContain(told)
})
