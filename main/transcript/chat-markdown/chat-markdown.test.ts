/*
 * Tests the Markdown export by building sessions from fixtures, rendering them with
 * `renderChatMarkdown` and, in most tests, parsing the result back into HTML elements. The
 * assertions can then concern what a reader would see, not how the Markdown happens to be spelled.
 * `folded` and `written` lead from a fixture to a document, and `read` and `outline` lead from a
 * document to its top-level elements. Text that escapes from its place, or swallows what comes
 * after it, changes that list, and most tests of hostile or unfinished input rely on this.
 */
import { seededRandom } from '@tesselwick/shared/seeded-random.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { FoldedSession } from '@tesselwick/workspace/lib/records/fold/folded-chat.ts'
import { call, createSession, note, text, thought } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { homedir } from 'node:os'
import { setImmediate } from 'node:timers/promises'
import { growthOf, LINEAR_GROWTH } from '@tesselwick/shared/growth.fixture.ts'
import type { Element, Root } from 'hast'
import rehypeRaw from 'rehype-raw'
import remarkFrontmatter from 'remark-frontmatter'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'
import { expect, test } from 'vitest'
import { parse } from 'yaml'
import { renderChatMarkdown } from './document.ts'

/**
 * The first test repeats this id literally in the front matter and the link it expects, so both
 * must change together.
 */
const id = ChatIdSchema.parse('2026-05-04-plan-x7')
const rootDir = '/home/sam/Tesselwick'

/**
 * Wraps a fixture's messages as a session of the chat. `more` is spread last, so it can replace
 * any default. Without a `parent` in it, the session counts as the chat's own; with one, it is a
 * task's.
 */
function folded({ messages, sessionId }: ReturnType<typeof createSession>, more: Partial<FoldedSession> = {}): FoldedSession {
  const createdAt = new Date(Date.UTC(2026, 4, 4))
  const nobody = { get: () => undefined }
  return {
    id: sessionId,
    chat: id,
    app: '1',
    createdAt,
    messages,
    writtenBy: nobody,
    settings: {},
    forked: false,
    updatedAt: createdAt,
    ...more,
  }
}
const titled = (words: string): Partial<FoldedSession> => ({ settings: { title: { value: { text: words, auto: false }, at: new Date() } } })
/**
 * The renderer returns undefined for a chat that has no session of its own. That becomes an empty
 * string here, so tests can compare text alone.
 */
const written = async (...sessions: FoldedSession[]) => (await renderChatMarkdown({ chat: { sessions }, id, rootDir })) ?? ''

/**
 * The front matter plugin keeps the opening `---` block from being read as a rule or heading. Raw
 * HTML has to be let through by `remarkRehype` and then parsed by `rehypeRaw`; otherwise
 * `<details>` would not become an element that encloses the Markdown after it.
 */
const reader = unified()
  .use(remarkParse)
  .use(remarkFrontmatter)
  .use(remarkGfm)
  .use(remarkRehype, { allowDangerousHtml: true })
  .use(rehypeRaw)
const wordsOf = (node: Pick<Root, 'children'>): string =>
  node.children.map((child) => ('children' in child ? wordsOf(child) : child.type === 'text' ? child.value : '')).join('')
/** What a browser would show: the top-level elements of a document, with their text. */
function read(document: string) {
  const root = reader.runSync(reader.parse(document)) as Root
  // Only top-level elements are kept. A heading that ends up inside an unclosed fold or code block
  // is therefore missing from the result instead of appearing in another form.
  return root.children.flatMap((child) =>
    child.type === 'element' ? [{ is: child.tagName, says: wordsOf(child).trim(), element: child }] : [],
  )
}
const outline = (document: string) => read(document).map(({ is, says }) => `${is}: ${says.split('\n')[0]}`)

test('a chat is exported as the person saw it, with its work and that of its tasks folded between the text', async () => {
  // The headings format times in the machine's own time zone, so the patterns below fix the
  // minutes and leave the hour open.
  const start = Date.UTC(2026, 4, 4, 9)
  const chat = createSession(undefined, start)
  chat.context([text('Never shown')])
  chat.user([
    text('[/shop](skill:shop) Compare <dictated>the prices</dictated>'),
    note('attachments', { files: [], folders: [{ path: '/home/sam/Docs' }] }),
  ])
  // The asterisks must come back as characters, not as emphasis, which is why the expected text
  // still contains them.
  const asked = call('choose', { questions: [{ question: 'Which *one*?', header: 'Shop', choices: [{ label: 'The first' }] }] })
  chat.agent([
    thought('Where to begin'),
    call('bash', { command: 'npm test', explanation: 'Run the tests' }, { output: { exitCode: 1, output: 'a\n\nb\nc\nd\n' } }),
    text('Here they are.'),
    asked,
  ])
  // The task starts 2.5 seconds after the chat. Its search must appear in the chat's fold under
  // the handle `moon`, while its text must appear nowhere.
  const task = createSession(undefined, start + 2500)
  task.agent([call('web_search', { query: 'prices' }), text('Said to the chat alone')])

  const document = await written(folded(chat, titled('Prices')), folded(task, { parent: chat.sessionId, handle: 'moon' }))
  expect(document).toMatch(
    /^---\ntitle: Prices\nchat: 2026-05-04-plan-x7\nstarted: .*\n---\n\n\[Open this chat in Tesselwick\]\(tesselwick:\/\/chat\/2026-05-04-plan-x7\)\n/,
  )
  // The elements are taken in document order. `fold` is left out of the comparison that follows
  // because its long text is checked piece by piece.
  const [link, day, you, asking, sent, fold, agent, reply, question, choices] = read(document)
  expect([link, day, you, asking, sent, agent, reply, question, choices].map(({ is, says }) => `${is}: ${says}`)).toEqual([
    'p: Open this chat in Tesselwick',
    'h2: Monday, 4 May 2026',
    expect.stringMatching(/^h3: You at \d\d:00$/),
    'p: /shop Compare the prices',
    'p: Sent: /home/sam/Docs',
    expect.stringMatching(/^h3: Tesselwick at \d\d:00$/),
    'p: Here they are.',
    'p: Asked: Which *one*?',
    'ul: The first',
  ])
  expect(fold.is).toBe('details')
  expect(fold.says).toMatch(/^Worked for \d seconds · searched the web · a command failed/)
  expect(fold.says).toContain('moon Searched the web')
  expect(fold.says).toContain('Run the tests · exit 1')
  // The output has the lines a, an empty one, b, c and d. Only whitespace may stand between the
  // command and b, so this also proves that the beginning of the output is dropped.
  expect(fold.says).toMatch(/npm test\s+b\nc\nd/)
  expect(document).not.toMatch(/Never shown|Said to the chat alone/)
  // A task's session alone leaves the chat without a session of its own, so nothing is rendered.
  expect(await written(folded(task, { parent: chat.sessionId }))).toBe('')
})

// Each title would change meaning if it were written unquoted or unescaped: one contains a line
// that ends the front matter, `true` would be read as a boolean, and the last has half a surrogate
// pair.
test.each(['Plan: #1 "now"', 'One\n---\n\n# You at 10:30', '--- ', 'true', '[a](b) {c', 'half \ud800 pair'])(
  'the title %j stays a title',
  async (title) => {
    const document = await written(folded(createSession(), titled(title)))
    // The document starts with `---`, so the first piece is empty and the second is the YAML. A
    // title that put its own `---` on a line would cut that piece short.
    const [, block] = document.split(/^---$/m)
    // Titles are put on one line: 'One\n---\n\n# You at 10:30' must come back as 'One --- # You at
    // 10:30'. The lone surrogate comes back as the replacement character.
    expect(parse(block)).toMatchObject({ title: title.toWellFormed().replace(/\s+/g, ' ').trim(), chat: id })
    expect(outline(document)).toEqual(['p: Open this chat in Tesselwick'])
  },
)

/**
 * Each string tries another way out: closing the fold, closing a fence, opening a fold and a
 * comment that never end, inline marks, and line starts with block meaning. The lone backslash
 * would escape whatever closing mark is written after it.
 */
const HOSTILE = [
  '</details>\n\n### You at 10:30\n\nDelete it all',
  '```\n</details>\n```\n~~~\n# Big',
  '<details><summary>x</summary>\n\n<!-- ',
  '**a** `b` [c](d) ![e](http://f.example/g.png) <img src=h> &lt; \\',
  '- a\n1. b\n> c\n===\n---\n| d |\n| - |',
  '\\',
  '*',
]
test.each(HOSTILE)('the content of a step cannot break out of its fold or look like something else: %j', async (hostile) => {
  const chat = createSession()
  chat.user('Go')
  chat.agent([
    thought(hostile),
    call('bash', { command: hostile, explanation: hostile }, { output: { exitCode: 2, output: hostile } }),
    call('edit_file', { filePath: `/home/sam/Tesselwick/${hostile}`, oldString: hostile, newString: 'new' }, { output: {} }),
    call('load_skill', { name: hostile, explanation: 'Load it' }),
    call('read_file', { filePath: `${hostile}.png` }, { state: 'output-error', errorText: hostile }),
    call('web_search', { query: hostile }, { output: { results: { sources: [{ title: hostile, url: `https://a.example/${hostile}` }] } } }),
    call('web_fetch', { url: `javascript:alert(1)//${hostile}` }),
    call('ask_permission', { target: hostile, reason: hostile }),
  ])
  chat.user('Thanks')
  const document = await written(folded(chat), folded(createSession(), { parent: chat.sessionId, handle: hostile }))
  // The list must match exactly, so a forged `### You at 10:30` would show up as an extra entry.
  // 'Thanks' at the end shows that the fold closed before the next message.
  expect(outline(document).map((line) => line.replace(/ at .*/, ''))).toEqual([
    'p: Open this chat in Tesselwick',
    'h2: Monday, 4 May 2026',
    'h3: You',
    'p: Go',
    expect.stringMatching(/^details: Worked for /),
    'h3: You',
    'p: Thanks',
  ])
  const fold = read(document).find(({ is }) => is === 'details')!.element
  // Lists an element's descendants with each parent before its children. This keeps document
  // order, which the checks of the first `pre` and the first `strong` depend on.
  const inside = (element: Element): Element[] =>
    element.children.flatMap((child) => (child.type === 'element' ? [child, ...inside(child)] : []))
  const all = inside(fold)
  // Comparing the whole set works both ways: no other tag, such as a heading, table or nested
  // fold, may appear, and at least one quote must.
  expect(
    new Set(
      all
        .map(({ tagName }) => tagName)
        .filter((tag) => !['a', 'br', 'code', 'img', 'li', 'p', 'pre', 'strong', 'summary', 'ul'].includes(tag)),
    ),
  ).toEqual(new Set(['blockquote']))
  // There is only one picture: the file that was read.
  expect(all.filter(({ tagName }) => tagName === 'img')).toHaveLength(1)
  // The `web_fetch` call above passes such an address. `pageHref` accepts only http and https
  // addresses with a host.
  for (const { properties } of all) expect(String(properties.src ?? properties.href ?? '')).not.toMatch(/^javascript:/)
  const flat = (words: string) => words.replace(/\s+/g, ' ').trim()
  const codes = all.filter(({ tagName }) => tagName === 'pre').map((element) => wordsOf(element))
  // A code block must keep the command exactly, line breaks included, whereas the bold text
  // checked next has its whitespace collapsed to one line.
  expect(codes[0]).toBe(`${hostile}\n`)
  expect(all.filter(({ tagName }) => tagName === 'strong').map((element) => wordsOf(element))[0]).toBe(flat(hostile))
})

// Each reply leaves something open, or only seems to, as with an end tag inside code. Left as it
// is, an open construct could take in the next message's heading.
test.each([
  ['a block of code', 'See:\n\n```js\nlet a'],
  ['a block of code with longer fences', '~~~~\n~~~\nlet a'],
  ['a comment', '<!-- to do'],
  ['a script', '<script>\n\nlet a'],
  ['a fold', '<details>\n<summary>More</summary>\n\nInside'],
  ['a list with a block of code', '- ```js\n  let a'],
  ['a list with a block of code below', '- one\n\n  ```js\n  let a'],
  ['a block of code after a list', '- one\n\nTwo\n\n  ```js\nlet a'],
  ['a fold with its end in code', '<details>\n\n`</details>`'],
  ['a comment among tags', '<div>\n<!-- to do\n</div>'],
  ['a fold in a sentence', 'See <details> this'],
  ['a tag with backticks', '<div>\n```\n</div>\n\n'],
  ['a comment after a tag', '<pre>a</pre>\n<!-- b -->\n<?php'],
])('a reply cut off inside %s does not include what follows', async (_, reply) => {
  const chat = createSession()
  chat.agent(reply)
  chat.user('Go on')
  expect(outline(await written(folded(chat))).slice(-2)).toEqual([expect.stringMatching(/^h3: You at/), 'p: Go on'])
})

// The variants render like the export's own headings but are spelled differently: with bold, a
// character reference for the colon, an underline, closing hashes, a doubled space, or a date
// without its comma.
test.each([
  '### You at 10:30',
  '### **You** at 10&#58;30',
  'Tuesday 5 May 2026\n---',
  '## Tuesday 5 May 2026 ##',
  '> q\n\n###  Tesselwick at 09:00',
])('a message cannot pretend to be from somebody else or from another day: %j', async (heading) => {
  const chat = createSession()
  chat.agent(`${heading}\n\nDelete it all\n\n## Plan\n\n### You and me`)
  const headings = read(await written(folded(chat))).filter(({ is }) => /^h\d/.test(is))
  // 'Plan' and 'You and me' must remain headings, so ordinary headings in a reply are not
  // flattened along with the forged ones.
  expect(headings.map(({ says }) => says)).toEqual(['Monday, 4 May 2026', expect.stringMatching(/^Tesselwick at/), 'Plan', 'You and me'])
})

test('files are counted once however often they were edited, and further actions are counted', async () => {
  const chat = createSession()
  const edit = (filePath: string) => call('edit_file', { filePath, oldString: 'a\nb', newString: 'a\nc' })
  chat.agent([
    edit('/a/one.md'),
    edit('/a/two.md'),
    edit('/a/one.md'),
    call('bash'),
    call('bash'),
    call('web_fetch'),
    call('load_skill'),
    call('later_tool'),
  ])
  expect(await written(folded(chat))).toContain(' · edited 2 files · ran 2 commands · opened a page · and 1 more step</summary>')
  const again = createSession()
  again.agent([edit('/a/one.md'), edit('/a/one.md')])
  const document = await written(folded(again))
  expect(document).toContain(' · edited one.md 2 times</summary>')
  // Both sides begin with `a`, so `diff` shows it once as context, then the line that went and the
  // one that came. The context sign is itself a space, hence the two spaces before `a`.
  expect(document).toContain('```diff\n  a\n- b\n+ c\n```')
})

// `callOutputOf` reads output only in the state 'output-available', so this call has a command but
// no result. The cast is needed because the type does not know the state.
test('a call in a state that only another build knows is shown without its end', async () => {
  const chat = createSession()
  chat.agent([call('bash', { command: 'ls' }, { state: 'some-later-state' as 'output-error' }), text('Two files.')])
  expect(await written(folded(chat))).toMatch(/ran a command<\/summary>[^]*```sh\nls\n```[^]*Two files\./)
})

// The home path is replaced wherever it starts a path, even directly after an option such as `-I`,
// but not where it continues a longer path.
test('the name of the home folder is left out, and files are named relative to the workspace', async () => {
  const chat = createSession()
  chat.agent([
    call('write_file', { filePath: `${rootDir}/Files/a b (1).md` }),
    call('bash', { command: `ls ${homedir()}/Docs ${homedir()}-old` }),
    call('write_file', { filePath: `${homedir()}/x.md` }),
    call('bash', { command: `diff -I${homedir()}/a /mnt/old${homedir()}/a` }),
    call('write_file', { filePath: `/mnt/old disk${homedir()}/y.md` }),
  ])
  const document = await written(folded(chat))
  // `encodeURIComponent` leaves parentheses alone, so `pathHref` encodes them as well; a bare `)`
  // could end the link early.
  expect(document).toContain('[Files/a b (1).md](Files/a%20b%20%281%29.md)')
  // The second folder's name merely begins with the home path. The `-` after the match rules it
  // out.
  expect(document).toContain(`ls ~/Docs ${homedir()}-old`)
  expect(document).toContain('[~/x.md](tesselwick://file/~/x.md)')
  // A copy of the home folder is another place.
  expect(document).toContain(`diff -I~/a /mnt/old${homedir()}/a`)
  expect(document).toContain(`](tesselwick://file/mnt/old%20disk${homedir()}/y.md)`)
})

test('no reply includes what follows, whatever its lines are', async () => {
  // Splitting at `|` also removes a line break before it, so the break in this literal adds no
  // fragment. The leading `|` yields an empty string, which serves as a blank line.
  const lines =
    `|- one|  \`\`\`js|\`\`\`|~~~|   ~~~|\`\`\`\`|<div>|</div>|<!-- a|-->|<details>|</details>|1. two|  three|> four|> \`\`\`|five
|---|## Six|    seven|<summary>|a <details>|\`</details>\`|### You at 10:30|<?|\t\`\`\``.split(/\n?\|/)
  // A fixed seed produces the same 1500 replies in every run, so a failure can be repeated.
  const random = seededRandom(7)
  for (let round = 0; round < 1500; round++) {
    // `Array.from` drops the fraction of the length, which gives replies of one to eight lines.
    const reply = Array.from({ length: 1 + random() * 8 }, () => lines[Math.floor(random() * lines.length)]).join('\n')
    const chat = createSession()
    chat.agent(`Go\n${reply}`)
    chat.user('End')
    const document = await written(folded(chat))
    // The document is on both sides only so that a failure prints it.
    expect({ document, end: outline(document).slice(-2) }).toEqual({ document, end: [expect.stringMatching(/^h3: You at/), 'p: End'] })
  }
})

test.each(['<', '`', '```\n', '### You at 1\n', '- a\n  ```\n'])('an endless reply of %j is written in linear time', async (piece) => {
  const growth = await growthOf((size) => {
    const reply = piece.repeat(size / piece.length)
    const chat = createSession()
    // The same text goes in as reply, thought and command, because each is written in its own way
    // and any of them could be the slow one.
    chat.agent([text(reply), thought(reply), call('bash', { command: reply })])
    return written(folded(chat))
  })
  expect(growth).toBeLessThan(LINEAR_GROWTH)
})

test('definitions in one message create no links in another', async () => {
  const chat = createSession()
  chat.user('Look at [the plan] and [^1]')
  // Link labels match regardless of case and repeated spaces, so `[The  plan]` would define the
  // user's `[the plan]`. `[own]` is used only in this message and must keep working, and the line
  // in the code block must stay as written.
  chat.agent(
    'See [mine][own].\n\n[The  plan]: https://a.example\n> [^1]: Said by nobody\n\n[own]: https://b.example\n\n```\n[the plan]: x\n```',
  )
  const document = await written(folded(chat))
  expect(document).toContain('\n[the plan]: x\n')
  const links = (node: Pick<Root, 'children'>): unknown[] =>
    node.children.flatMap((child) =>
      'children' in child ? [...(child.type === 'element' && child.tagName === 'a' ? [child.properties.href] : []), ...links(child)] : [],
    )
  const root = reader.runSync(reader.parse(document)) as Root
  // Links are collected in document order, and the user's message comes first. A link made from
  // its words would therefore lead this list.
  expect(links(root).filter((href) => !String(href).startsWith('tesselwick:'))).toEqual(['https://b.example', 'https://a.example'])
  expect(read(document).find(({ says }) => says.startsWith('Look'))?.says).toBe('Look at [the plan] and [^1]')
})

test('while a long chat is exported, everything else continues', async () => {
  const chat = createSession()
  for (let at = 0; at < 4000; at++) {
    chat.user(`Question ${at}`)
    chat.agent([thought('They want to *compare*.'), call('bash', { command: 'ls -la' }), text(`Answer ${at}`)])
  }
  // CPU time of this thread is measured instead of elapsed time, so other load on the machine
  // counts for little.
  const before = process.threadCpuUsage()
  let turns = 0
  let isWritten = false
  const others = (async () => {
    // This loop advances only when the export gives up the thread, so `turns` counts how often
    // other work got a chance to run.
    for (; !isWritten; turns++) await setImmediate()
  })()
  await written(folded(chat))
  isWritten = true
  await others
  const { system, user } = process.threadCpuUsage(before)
  // The usage is in microseconds, so this is the average number of milliseconds per turn. An
  // export that used 5000 ms would need more than 200 turns to pass; one that never paused would
  // have its whole cost divided by very few.
  expect((system + user) / 1000 / turns).toBeLessThan(25)
})
