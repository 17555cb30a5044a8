/*
 * Checks the Markdown of whole sessions by rendering made-up messages and looking for exact pieces
 * of the document. The helpers build stored messages and tool calls with few fields, created at
 * one fixed time unless a test gives another, and exportOf wraps them in a session titled Roses.
 * The cases cover order, escaping, fences, call times, sources and front matter, and the last one
 * asks for a session by an id that isn't there.
 */
import { describe, expect, it } from 'vitest'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { getSessionMarkdown, sessionToMarkdown } from './session-to-markdown.ts'

const START = Date.parse('2025-03-01T09:30:00.000Z')
const at = (ms: number) => new Date(START + ms)

/**
 * The cast lets tests leave out required fields. Ids are compared as text, and the export orders
 * messages by them.
 */
const message = (role: SessionMessage['role'], id: string, parts: object[], metadata: object = {}) =>
  ({ id: `msg_${id}`, metadata: { createdAt: at(0), ...metadata }, parts, role }) as unknown as SessionMessage
const text = (words: string) => ({ metadata: { createdAt: at(0) }, text: words, type: 'text' })
/**
 * `rest` comes last, so a test can replace the input or the state, and `times` adds when the call
 * started and ended.
 */
const call = (name: string, id: string, rest: object, times: object = {}) => ({
  input: {},
  metadata: { createdAt: at(0), ...times },
  state: 'output-available',
  toolCallId: id,
  type: `tool-${name}`,
  ...rest,
})
const reply = (id: string, ...parts: object[]) => message('assistant', id, parts, { modelId: 'quill', providerId: 'inkwell' })
const exportOf = (messages: SessionMessage[], options?: Parameters<typeof sessionToMarkdown>[1]) =>
  sessionToMarkdown({ createdAt: at(0), id: 'ses_1' as SessionId, messages, parentId: undefined, title: 'Roses' }, options)

describe('a session as a document', () => {
  it('tells an empty one in numbers', async () => {
    const document = await exportOf([], { frontMatter: { app: 'x', title: 'taken over' } })
    // The caller's keys come first. `title` keeps its place among them but takes the session's
    // value, as a later spread replaces a value without moving its key.
    expect(document).toMatch(/^---\napp: "x"\ntitle: "Roses"\nactiveDurationMs: 0\n/)
    expect(document).toContain('modelsUsed: []\nsessionId: "ses_1"\n')
    expect(document).not.toMatch(/modelsServed|parentSessionId/)
    expect(document.endsWith('---\n\n# Roses\n')).toBe(true)
  })

  it('holds what was said apart from its own marks, in order', async () => {
    // The reply comes first in the array but has the higher id, so the document has to put the
    // user's message before it.
    const document = await exportOf([
      reply('2', text('```\n# Not a heading\n```')),
      message('user', '1', [text('# Hello\n<a href="x">')]),
      reply(
        '3',
        call('bash', 'c1', { input: { command: '# one\n<a href="x">two', workdir: 'a`b' }, output: undefined, state: 'input-available' }),
        call('edit_file', 'c2', { input: { filePath: 'A.PY', newString: 'a\nb', oldString: '' }, errorText: 'No', state: 'output-error' }),
        call('edit_file', 'c3', { input: { newString: 'a\nb' }, state: 'input-streaming' }),
      ),
    ])
    expect(document).toContain('## User (Turn 1) @ 2025-03-01T09:30:00.000Z\n\n```\n# Hello\n<a href="x">\n```\n')
    // The text holds a fence of three backticks, so the one around it needs four.
    expect(document).toContain('````markdown\n```\n# Not a heading\n```\n````')
    expect(document.indexOf('## User')).toBeLessThan(document.indexOf('## Assistant (Turn 1)'))
    // The waiting call c1 stands first in the reply but gets number 2. The failed c2 has a result
    // for the model, so it is numbered in the first pass.
    expect(document).toContain('### Tool Call 2: bash *(incomplete: input-available)* @ 2025')
    expect(document).toContain('- **workdir:** ``a`b``\n\n**command**\n\n```bash\n# one\n<a href="x">two\n```')
    expect(document).toContain('### Tool Call 1: edit_file @ 2025')
    expect(document).toContain('- **filePath:** `A.PY`\n- **oldString:** *(empty)*\n\n**newString**\n\n```python\na\nb\n```')
    expect(document).toContain('"errorText": "No"')
    // Without a file path there is no extension to choose a language by, so the fence says `text`.
    expect(document).toMatch(/Tool Call 3: edit_file \*\(incomplete: input-streaming\)\*.*\n\n\*\*newString\*\*\n\n```text/)
  })

  it('holds a message that the model gets only as a note, such as the assignment of a task', async () => {
    const assigned = { data: { text: 'Read the letters' }, metadata: { createdAt: at(0) }, type: 'data-taskAssignment' }
    const document = await exportOf([message('user', '1', [assigned]), reply('2', { ...assigned, type: 'data-other' })])
    expect(document).toMatch(/## User.*\n+### Persisted Data: taskAssignment\n\n```json\n\{\n {2}"text": "Read the letters"/)
    expect(document).toMatch(/## Assistant[^]*### Persisted Data: other/)
  })

  it('tells a text of many lines whole', async () => {
    // Spreading one argument per line into `push` could overflow the call stack at this length.
    const long = 'a\n'.repeat(300_000)
    const document = await exportOf([message('user', '1', [text(long)]), reply('2', call('own', 'c1', { output: long }))])
    // Two occurrences, in the question and in the result, split the document into three pieces.
    expect(document.split(long)).toHaveLength(3)
  })

  it('takes no name for a mark of its own', async () => {
    const file = {
      filename: 'a](http://x.test)\n# b.png',
      mediaType: 'image/png',
      metadata: { createdAt: at(0) },
      type: 'file',
      url: 'data:,',
    }
    const asked = message('user', '1', [file])
    const answered = reply('2', call('own\n# tool', 'c1', { input: { '<b>\n# key': 1 }, output: 'x' }))
    const title = 'Roses\n# <img src=x>'
    const document = await sessionToMarkdown({
      createdAt: at(0),
      id: 'ses_1' as SessionId,
      messages: [asked, answered],
      parentId: undefined,
      title,
    })
    // Only the document's title may begin a line with a single `#`.
    expect(document.match(/^# .*/gm)).toEqual([String.raw`# Roses # \<img src=x>`])
    expect(document).toContain(String.raw`*[File: a\](http://x.test) # b.png (image/png)]*`)
    expect(document).toContain(String.raw`- **\<b> # key:** ` + '`1`')
  })

  // At 3000 ms the call ends after 5 seconds, of which it ran 2. At 900 ms it ends after 2.9,
  // shown as 3, and the short wait isn't mentioned.
  it.each([
    [3000, ' +5 seconds (ran for the last 2 seconds)'],
    [900, ' +3 seconds'],
  ])('says how long a call took that waited for %i ms', async (waited, told) => {
    const times = { endedAt: at(waited + 2000), startedAt: at(waited) }
    const output = { state: 'success', stderr: '', stdout: 'done' }
    const document = await exportOf([
      reply('1', call('bash', 'c1', { input: { command: 'ls' }, output }, times)),
      reply('2', call('bash', 'c2', { input: { command: 'pwd' }, output })),
    ])
    expect(document).toContain(`### Tool Call 1: bash @ 2025-03-01T09:30:00.000Z${told}\n\n- **command:** \`ls\``)
    expect(document).toContain('### Tool Call 2: bash')
    expect(document).toMatch(/\*\*Result 1 \(bash\):\*\*\n\n```/)
  })

  it('lists a source once, and leaves the context out on request', async () => {
    const source = { metadata: { createdAt: at(0) }, sourceId: 's', title: 'A', type: 'source-url', url: 'https://example.org/' }
    const context = message('session-context', '0', [text('Be brief')], { agentName: 'general', realRole: 'system' })
    const messages = [context, reply('1', source, source)]
    const whole = await exportOf(messages)
    expect(whole.match(/"sourceId"/g)).toHaveLength(1)
    expect(whole).toMatch(/Latest Persisted Context Snapshot[^]*### System Context \(general\) @ .*\n\n```\nBe brief\n```/)
    const without = await exportOf(messages, { includeContext: false })
    expect(without).not.toMatch(/Snapshot|Be brief/)
    // The count still includes the context message that was left out.
    expect(without).toContain('messageCount: 2\n')
  })

  it('says which session it did not find', async () => {
    const asked = getSessionMarkdown({ chatId: '2025-01-01-none' as ChatId, sessionId: 'ses_none' as SessionId })
    await expect(asked).rejects.toThrow('Session ses_none not found')
  })
})
