/*
 * Checks how media and text in model messages are visited and written back. Small builders wrap a
 * payload in a user or tool message, and tables of such messages run through
 * `mapModelMessageParts` with a visitor that records what it sees and returns a chosen edit. The
 * expectations cover the recorded slots, the rebuilt messages, the untouched input and the order
 * of the texts. A last test asks `viewToolOutputItem` directly about items that hold no bytes.
 */
import type { ModelMessage } from 'ai'
import { expect, test } from 'vitest'
import { mapModelMessageParts, viewToolOutputItem, type MediaEdit, type MediaSlot, type ToolOutputItem } from './model-message-parts.ts'

const old = Buffer.from('old')
const text64 = old.toString('base64')
const bytes = Buffer.from('new')
const new64 = bytes.toString('base64')

const result = (...value: ToolOutputItem[]): ModelMessage => ({
  role: 'tool',
  content: [{ type: 'tool-result', toolCallId: 'c', toolName: 'read', output: { type: 'content', value } }],
})
/**
 * The payload goes under `image` for an image part and under `data` for a file part. The declared
 * type is `image/png` in both cases, and the expectations below rely on that.
 */
const user = (data: unknown, type = 'file'): ModelMessage =>
  ({ role: 'user', content: [{ type, mediaType: 'image/png', [type === 'image' ? 'image' : 'data']: data }] }) as unknown as ModelMessage
const dataUrl = `data:image/png;base64,${text64}`

/** A message for every place that can contain a file, before and after it is replaced. */
const SLOTS: [string, given: ModelMessage, replaced: ModelMessage][] = [
  ['an image as base64', user(text64, 'image'), user(new64, 'image')],
  ['an image as a data address', user(dataUrl, 'image'), user(`data:image/webp;base64,${new64}`, 'image')],
  ['a file as bytes', user(new Uint8Array(old)), user(new Uint8Array(bytes))],
  ['a tagged file as text', user({ type: 'data', data: text64 }), user({ type: 'data', data: new64 })],
  ['a tagged file as bytes', user({ type: 'data', data: new Uint8Array(old) }), user({ type: 'data', data: bytes })],
  [
    "a tool's file",
    result({ type: 'file', data: { type: 'data', data: new Uint8Array(old) }, mediaType: 'image/png' }),
    result({ type: 'file', data: { type: 'data', data: new64 }, mediaType: 'image/png' }),
  ],
  [
    "a tool's picture of the older form",
    result({ type: 'image-data', data: text64, mediaType: 'image/png' }),
    result({ type: 'image-data', data: new64, mediaType: 'image/png' }),
  ],
]

test.each(SLOTS)('%s is passed on with its bytes and written back in its own format', async (_, given, replaced) => {
  // A deep copy to compare with at the end, because all three visits share the same `given`.
  const before = structuredClone(given)
  const seen: MediaSlot[] = []
  const visit = (edit: MediaEdit) =>
    mapModelMessageParts([given], {
      media: (slot) => {
        seen.push(slot)
        return edit
      },
    })
  // The builders put `image/png` on the expected messages too, but the edit says `image/webp`, so
  // the type is swapped here. The data address in the table already names the new type.
  const inWebp = JSON.parse(JSON.stringify(replaced).replaceAll('"mediaType":"image/png"', '"mediaType":"image/webp"')) as unknown
  // As JSON, a Buffer and a plain Uint8Array look different. So this also fixes which one comes
  // back: a plain copy for an untagged file, the edit's own Buffer for a tagged one.
  expect(JSON.parse(JSON.stringify(await visit({ kind: 'replaced', bytes, mediaType: 'image/webp' })))).toEqual([inWebp])
  expect(await visit({ kind: 'unchanged' })).toEqual([before])
  expect(JSON.stringify(await visit({ kind: 'dropped', note: 'A picture was here' }))).toContain(
    '{"type":"text","text":"A picture was here"}',
  )
  // One slot for each of the three edits. All show the old bytes, so no edit reached the input of
  // the next visit.
  expect(seen.map((slot) => [Buffer.from(slot.bytes ?? []).toString(), slot.mediaType])).toEqual(Array(3).fill(['old', 'image/png']))
  expect(given).toEqual(before)
})

test.each<[string, ModelMessage]>([
  ['a link', user(new URL('https://a.example/a.png'))],
  ["a provider's own file", user({ openai: 'file-1' })],
  ['a tagged link', user({ type: 'url', url: new URL('https://a.example/a.png') })],
  ['a data address without base64', user('data:text/plain,old')],
])('only the type of %s is known', async (_, message) => {
  const seen: MediaSlot[] = []
  await mapModelMessageParts([message], {
    media: (slot) => {
      seen.push(slot)
      return { kind: 'unchanged' }
    },
  })
  // A slot arrives even without bytes, so a visitor can still drop or replace media that it can't
  // read.
  expect(seen).toEqual([{ mediaType: 'image/png' }])
})

test('text is visited in order wherever a message contains it, and calls and thoughts are left alone', async () => {
  const said: string[] = []
  const thought = { type: 'reasoning' as const, text: 'hm' }
  const messages: ModelMessage[] = [
    { role: 'system', content: '1' },
    { role: 'user', content: [{ type: 'text', text: '2' }] },
    { role: 'assistant', content: [thought, { type: 'text', text: '3' }] },
    result({ type: 'text', text: '4' }, { type: 'file-url', url: 'https://a.example' }),
    { role: 'tool', content: [{ type: 'tool-result', toolCallId: 'd', toolName: 'read', output: { type: 'error-text', value: '5' } }] },
    {
      role: 'tool',
      content: [{ type: 'tool-result', toolCallId: 'e', toolName: 'read', output: { type: 'execution-denied', reason: '6' } }],
    },
    { role: 'tool', content: [{ type: 'tool-result', toolCallId: 'f', toolName: 'read', output: { type: 'json', value: 'no' } }] },
  ]
  const mapped = await mapModelMessageParts(messages, {
    text: (text) => {
      said.push(text)
      return `${text}!`
    },
  })
  // The link in the fourth message and the `json` value `no` are absent, since neither is visited
  // as text.
  expect(said).toEqual(['1', '2', '3', '4', '5', '6'])
  // Each visited digit gets a `!`, so six matches show that every rewrite reached the result.
  expect(JSON.stringify(mapped).match(/\d!/g)).toHaveLength(6)
  expect(mapped[2].content).toContainEqual(thought)
})

test('an item that only refers to something is opaque', () => {
  const items: ToolOutputItem[] = [
    { type: 'file-url', url: 'https://a.example' },
    { type: 'file-id', fileId: '1' },
    { type: 'file', data: { type: 'reference', reference: { openai: '1' } }, mediaType: 'image/png' },
  ]
  expect(items.map((item) => viewToolOutputItem(item).kind)).toEqual(['opaque', 'opaque', 'opaque'])
})
