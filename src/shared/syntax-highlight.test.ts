/*
 * Checks how language names, file paths and code turn into grammars, display names and lines of
 * markup, using the real grammar list.
 */
import { expect, test } from 'vitest'
import { highlightLines, highlightLoaded, syntaxLanguage } from './syntax-highlight.ts'
import { getLanguageFromFilePath, languageName } from './syntax-highlight-names.ts'

test.each([
  ['TXT', undefined],
  ['text', undefined],
  ['console', 'Shell'],
  ['jsonc', 'JSON'],
  ['py', 'Python'],
  ['rs', 'Rust'],
  ['no such', undefined],
])('the language %s is highlighted as %s', (name, grammar) => {
  expect(syntaxLanguage(name)?.name).toBe(grammar)
})

test('code becomes lines of markup with the same text', async () => {
  // Descriptions are shared and keep a grammar once loaded, so this needs Go to be still unloaded
  // here.
  expect(() => highlightLoaded('a', syntaxLanguage('go')!)).toThrow('The Go grammar is not loaded yet')
  const lines = await highlightLines('if (a < b && "c") {}\n', 'ts')
  // The final line feed leaves an empty second line, which the last `endLine` call adds.
  expect(lines).toHaveLength(2)
  expect(lines?.[0]).toMatch(
    /^<pre class="code-highlight" data-language="typescript"><code><span class="line"><span class="syntax-keyword">if</,
  )
  expect(lines?.[0].replace(/<[^>]*>/g, '')).toBe('if (a &lt; b &amp;&amp; "c") {}')
  expect(lines?.[1]).toBe('<span class="line"></span></code></pre>')
  expect(await highlightLines('a', 'plain')).toBeUndefined()
})

test('files and readers have their own names for languages', () => {
  // "Makefile" has no dot: `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole
  // name.
  expect(['src/main.hpp', 'notes.md', 'Makefile', 'a.unknown'].map(getLanguageFromFilePath)).toEqual([
    'cpp',
    'markdown',
    'makefile',
    undefined,
  ])
  // Without `Object.hasOwn`, "constructor" would find the function inherited from
  // `Object.prototype`.
  expect(['rust', 'csharp', 'py', 'constructor'].map(languageName)).toEqual(['Rust', 'C#', 'Python', 'Constructor'])
})
