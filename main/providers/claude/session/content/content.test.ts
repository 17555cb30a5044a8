/*
 * Checks how prompt messages and tool results are turned into content for Claude Code. The first
 * tables cover single parts and tool outputs. Then come the split of the system prompt and the two
 * ways to hand over a past conversation: as one block of text from coldStartContent, or as
 * separate frames from replayFrames.
 */
import { expect, test } from 'vitest'
import { replayFrames } from '../../continuation/replay-frames.ts'
import type { AssistantPart, PromptMessage, ToolResultOutput } from '../prompt.ts'
import { userPartToBlock } from './blocks.ts'
import { coldStartContent, splitSystemPrompt } from './cold-start.ts'
import { mcpContentToBlock, toolResultToMCP } from './tool-results.ts'
import { turnContent } from './turn-content.ts'

/**
 * These three bytes are AQID in base64, the value that the cases below expect.
 */
const bytes = new Uint8Array([1, 2, 3])
/**
 * A string becomes text data and a byte array becomes binary data, so the second argument decides
 * which branch of the conversion a case reaches.
 */
const file = (mediaType: string, data: Uint8Array | string, filename?: string) => ({
  type: 'file' as const,
  mediaType,
  filename,
  data: typeof data === 'string' ? { type: 'text' as const, text: data } : { type: 'data' as const, data },
})

// The TIFF and the audio are reduced to a name: the filename if there is one, otherwise the media
// type. The SVG isn't sent as a picture either, but its data is text, so the text itself gets
// through.
test.each([
  [file('image/png', bytes), { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AQID' } }],
  [file('image/tiff', bytes, 'a.tiff'), { type: 'text', text: '[file: a.tiff]' }],
  [file('image/svg+xml', '<svg/>'), { type: 'text', text: '<svg/>' }],
  [file('application/pdf', bytes), { type: 'document', source: { type: 'base64', media_type: 'application/pdf', data: 'AQID' } }],
  [file('audio/mpeg', bytes), { type: 'text', text: '[file: audio/mpeg]' }],
])('a file from a person is sent in a form that models accept: %o', (part, block) => {
  expect(userPartToBlock(part)).toEqual(block)
})

// The columns are the tool's output, the text for the model and the error flag. The custom item is
// dropped, which leaves no blocks. The TIFF passes as an MCP image and becomes its media type in
// the second conversion, while the CSV is replaced by its filename in the first, so its text
// doesn't reach the model.
test.each<[ToolResultOutput, string | undefined, boolean | undefined]>([
  [{ type: 'json', value: { a: 1 } }, '{"a":1}', undefined],
  [{ type: 'error-text', value: 'No' }, 'No', true],
  [{ type: 'execution-denied' }, 'The tool call was denied.', true],
  [{ type: 'content', value: [{ type: 'custom' }] }, undefined, undefined],
  [{ type: 'content', value: [file('image/tiff', bytes, 'a.tiff')] }, '[image/tiff]', undefined],
  [{ type: 'content', value: [file('text/csv', 'a,b', 'a.csv')] }, '[file: a.csv]', undefined],
])('a tool’s answer %o reaches the model', (output, text, isError) => {
  const result = toolResultToMCP(output)
  // A successful result has no flag at all, rather than false.
  expect(result.isError).toBe(isError)
  expect(result.content.map(mcpContentToBlock)).toEqual(text === undefined ? [] : [{ type: 'text', text }])
})

const user = (text: string): PromptMessage => ({ role: 'user', content: [{ type: 'text', text }] })
const assistant = (...content: AssistantPart[]): PromptMessage => ({ role: 'assistant', content })
const search = { toolCallId: 'ws_1', toolName: 'web_search' }

test('a system prompt ends where the conversation begins', () => {
  const system = (content: string): PromptMessage => ({ role: 'system', content })
  expect(splitSystemPrompt([system('a'), system('b'), user('c'), system('d')])).toEqual({
    systemPrompt: 'a\n\nb',
    rest: [user('c'), system('d')],
  })
  expect(splitSystemPrompt([system('a')])).toEqual({ systemPrompt: 'a', rest: [] })
})

test('text that begins with a slash is sent to the model, not run as a command of Claude Code', () => {
  // The added space keeps the slash from coming first. Both a new turn and a replayed one must
  // have it.
  const told = { type: 'text', text: ' /tidy the desk' }
  expect(turnContent([user('/tidy the desk')])).toEqual([told])
  expect(replayFrames([user('/tidy the desk')], { toolPrefix: '' })).toEqual([{ role: 'user', content: [told] }])
})

test('a history in text form says who said what', () => {
  const call = { type: 'tool-call' as const, toolCallId: '1', toolName: 'look', input: { at: 'x' } }
  const result = { type: 'tool-result' as const, toolCallId: '1', toolName: 'look', output: { type: 'text' as const, value: 'a cat' } }
  const history = [
    user('Look'),
    assistant({ type: 'reasoning', text: 'Hm' }, { type: 'text', text: 'Yes' }, call),
    { role: 'tool' as const, content: [result] },
  ]
  // The reasoning is missing from the expected text, and the closing sentence points to the tool
  // results because no message follows them.
  const [block] = coldStartContent(history)
  expect(block).toEqual({
    type: 'text',
    text: `<conversation_history>
<user>
Look
</user>
<assistant>
Yes
<tool_call id="1" name="look">{"at":"x"}</tool_call>
</assistant>
<tool_result id="1" name="look">a cat</tool_result>
</conversation_history>
Continue from the last tool results above.`,
  })
  // With a message after the tool result, the closing sentence changes and that message becomes a
  // block of its own.
  expect(coldStartContent([...history, user('And?')])).toMatchObject([
    { text: expect.stringMatching(/The new message follows\.$/) as string },
    { text: 'And?' },
  ])
  expect(coldStartContent([user('Look')])).toEqual([{ type: 'text', text: 'Look' }])
})

test('a history is sent as if it had happened there, with searches and thoughts under their original names and signatures', () => {
  // Reasoning with a signature under this key is replayed. The one without it is absent from the
  // frames below.
  const own = { 'claude-account': { signature: 's', model: 'opus' } }
  const frames = replayFrames(
    [
      user('Find it'),
      assistant(
        { type: 'reasoning', text: 'Hm', providerOptions: own },
        { type: 'reasoning', text: 'of another provider' },
        { type: 'tool-call', ...search, input: { query: 'it' }, providerExecuted: true },
        { type: 'tool-result', ...search, output: { type: 'json', value: { summary: 'Here' } } },
        { type: 'text', text: 'Found' },
      ),
      user('Thanks'),
    ],
    { toolPrefix: 'mcp__tesselwick__' },
  )
  // One assistant message becomes two frames, because the search result stands in a user frame
  // between the call and the text after it. The search gets the name WebSearch without the tool
  // prefix.
  expect(frames).toEqual([
    { role: 'user', content: [{ type: 'text', text: 'Find it' }] },
    {
      role: 'assistant',
      model: 'opus',
      content: [
        { type: 'thinking', thinking: 'Hm', signature: 's' },
        { type: 'tool_use', id: 'ws_1', name: 'WebSearch', input: { query: 'it' } },
      ],
    },
    { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'ws_1', content: [{ type: 'text', text: '{"summary":"Here"}' }] }] },
    { role: 'assistant', content: [{ type: 'text', text: 'Found' }] },
    { role: 'user', content: [{ type: 'text', text: 'Thanks' }] },
  ])
})

test('calls of other providers get ids that the service accepts, each a unique one', () => {
  const turn = (toolCallId: string): PromptMessage[] => [
    user('Look'),
    assistant({ type: 'tool-call', toolCallId, toolName: 'look', input: {} }),
    { role: 'tool', content: [{ type: 'tool-result', toolCallId, toolName: 'look', output: { type: 'text', value: 'a cat' } }] },
  ]
  const frames = replayFrames([...turn('functions.look:0'), ...turn('functions.look:0'), ...turn('')], { toolPrefix: '' })
  const ids = frames.flatMap(({ content }) => content.flatMap((block) => (block.type === 'tool_use' ? block.id : [])))
  // Dots and colons become underscores, the repeated id gets a suffix, and the empty one is
  // replaced by a word.
  expect(ids).toEqual(['functions_look_0', 'functions_look_0_2', 'call'])
})

test.each([
  ['begins with a reply', [assistant({ type: 'text', text: 'a' }), user('b')]],
  ['ends on a reply', [user('a'), assistant({ type: 'text', text: 'b' })]],
  [
    'a result answers no call',
    [user('a'), { role: 'tool', content: [{ type: 'tool-result', ...search, output: { type: 'text', value: '' } }] }],
  ],
] satisfies [string, PromptMessage[]][])('a history that the service would refuse is not sent: %s', (why, messages) => {
  // toThrow looks for this text within the error's message, so each title doubles as the expected
  // reason.
  expect(() => replayFrames(messages, { toolPrefix: '' })).toThrow(why)
})
