/*
 * Checks what a model gets to see of a conversation's files and of the replies that other models
 * wrote. Generated pictures pass through the real `fitMedia`, and the tests read the messages that
 * come out along with the digests of what was sent or left out. The rules about refusals are
 * tested on handmade replies instead, whose order and metadata decide whether a file stays out.
 * The last tests cover reasoning details and tool call ids, which a different model may not
 * accept. The tests share one folder for converted pictures.
 */
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import type { ModelFeature } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { measureImage } from '../../../agent-tools/images/measure-image.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ModelMessage } from 'ai'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { removeCrossModelReasoningDetails, withNormalizedToolCallIds } from '../past-models.ts'
import { fitMedia } from './fit-media.ts'
import {
  firstKept,
  IMAGE_BYTES_TRIGGER,
  IMAGE_COUNT_TARGET,
  IMAGE_COUNT_TRIGGER,
  mediaDigest,
  sinceAccepted,
  standingRefusals,
} from './request-media.ts'

/**
 * The given features replace those of the listed model, so a feature that isn't named is missing.
 */
const model = (provider: AIProviderType, ...features: ModelFeature[]) => ({ ...listedModel('quill', { provider }), features })
/**
 * Reads pictures but no other files, which is why the PDF below is left out.
 */
const sees = model('anthropic', 'inputImage')
const renderedIn = newFolder()
/**
 * The width also sets pictures apart: different sizes give different bytes and so different
 * digests.
 */
const picture = (width: number, format: 'jpeg' | 'png' = 'png') =>
  sharp({ create: { width, height: 90, channels: 3, background: '#e8d5b0' } })
    .toFormat(format)
    .toBuffer()

const fit = (messages: ModelMessage[], { of = sees, refused = new Set<string>() } = {}) =>
  fitMedia({ messages, model: of, refused, renderedIn, signal: new AbortController().signal })
const sent = (...files: { data: Uint8Array; mediaType: string }[]): ModelMessage[] => [
  { role: 'user', content: files.map((file) => ({ type: 'file' as const, ...file })) },
]
/** What replaced the files: their types, or the notes about them. */
const contentOf = ({ messages }: Awaited<ReturnType<typeof fit>>) =>
  messages.flatMap(({ content }) =>
    typeof content === 'string'
      ? content
      : content.map((part) => (part.type === 'text' ? part.text : part.type === 'file' ? part.mediaType : part.type)),
  )

test('a picture is sent unchanged, converted, or replaced by a note', async () => {
  const [small, large, jpeg] = await Promise.all([picture(100), picture(4000), picture(100, 'jpeg')])
  // The fourth picture lacks its last 40 bytes and the fifth is plain text. Both must end as notes
  // rather than make the whole request fail.
  const given = [
    { data: small, mediaType: 'image/png' },
    { data: large, mediaType: 'image/png' },
    // Providers reject files whose type is wrong.
    { data: jpeg, mediaType: 'image/png' },
    { data: jpeg.subarray(0, jpeg.length - 40), mediaType: 'image/jpeg' },
    { data: Buffer.from('no picture'), mediaType: 'image/png' },
  ]
  const answer = await fit(sent(...given))
  const [one] = answer.messages
  const [asItWas, scaled, renamed] = typeof one.content === 'string' ? [] : one.content
  expect(asItWas).toMatchObject({ data: small })
  // The picture is 4000 wide, more than a model is shown, so it is scaled down in advance.
  expect(scaled.type === 'file' && measureImage(scaled.data as Uint8Array)?.width).toBe(1568)
  // Compares the type found in the bytes with the declared one, because the conversion is free to
  // choose the format.
  expect(renamed.type === 'file' && measureImage(renamed.data as Uint8Array)?.mediaType).toBe(renamed.type === 'file' && renamed.mediaType)
  expect(contentOf(answer).slice(3)).toEqual([expect.stringContaining('could not be read'), expect.stringContaining('could not be read')])
  // Files are identified by what the person sent, not by the converted version.
  expect(answer.media?.sent).toEqual([small, large, jpeg].map(mediaDigest))
  // A second request must give the same result although it can now take the scaled picture from
  // memory.
  expect(contentOf(await fit(sent(...given)))).toEqual(contentOf(answer))
})

test('files that a model cannot read or its provider refused are replaced by a note', async () => {
  const pdf = { data: Buffer.from('%PDF-1.7'), mediaType: 'application/pdf' }
  const image = { data: await picture(50), mediaType: 'image/png' }
  expect(contentOf(await fit(sent(pdf, image)))).toEqual([expect.stringContaining('your model lacks file input'), 'image/png'])
  // Refusals are looked up by the digest of the original bytes, before any conversion.
  const refused = await fit(sent(image), { refused: new Set([mediaDigest(image.data)]) })
  expect(contentOf(refused)).toEqual([expect.stringMatching(/^\[image\/png omitted: the model's provider refused it/)])
  // A dropped picture appears only in `leftOut`. If it were also in `sent`, a later refusal could
  // be blamed on a file that wasn't there.
  expect(refused.media).toEqual({ leftOut: [mediaDigest(image.data)], sent: [] })
})

test('if a provider only accepts text in results, pictures follow as if from the person', async () => {
  const data = (await picture(60)).toString('base64')
  const result = (value: object[]): ModelMessage =>
    ({
      role: 'tool',
      content: [{ type: 'tool-result', toolCallId: 'a', toolName: 'read_file', output: { type: 'content', value } }],
    }) as never
  const shown = result([
    { type: 'text', text: 'A picture' },
    { type: 'file', data: { type: 'data', data }, mediaType: 'image/png' },
  ])
  // This provider takes pictures inside results, so nothing is split off.
  expect((await fit([shown])).messages).toHaveLength(1)
  const { messages } = await fit([shown, { role: 'user', content: 'Go on' }], { of: model('groq', 'inputImage') })
  // The picture gets a message of its own directly after the result and before what the person
  // said next, so the order of events is kept.
  expect(messages.map(({ role }) => role)).toEqual(['tool', 'user', 'user'])
  expect(messages[0].content).toMatchObject([{ output: { type: 'text', value: 'A picture' } }])
  // A picture 60 pixels wide fits as it is, so its data stays the same string.
  expect(messages[1].content).toMatchObject([{ type: 'file', mediaType: 'image/png', data }])
})

test('if there are too many pictures, the oldest are left out several at a time', () => {
  // At 100 bytes each, only the number of pictures matters here, not their total size.
  const sizes = Array.from({ length: IMAGE_COUNT_TRIGGER + 30 }, () => 100)
  // Reaching the trigger exactly removes nothing yet.
  expect(firstKept(sizes.slice(0, IMAGE_COUNT_TRIGGER))).toBe(0)
  // One picture above the trigger brings the number down to the target, not just back to the
  // trigger.
  const cut = IMAGE_COUNT_TRIGGER + 1 - IMAGE_COUNT_TARGET
  // The cut stays put while more pictures arrive. With 10 above the trigger, the target plus 9
  // remain, so earlier messages don't change with every new picture.
  expect([1, 10, 30].map((more) => firstKept(sizes.slice(0, IMAGE_COUNT_TRIGGER + more)))).toEqual([cut, cut, cut])
  // The newest picture alone exceeds the limit on bytes, so the answer is the length of the list
  // and none is kept.
  expect(firstKept([5, IMAGE_BYTES_TRIGGER + 1])).toBe(2)
})

test('a file stays out if the request worked without it', () => {
  // A reply that names refused media counts as failed unless told otherwise. `failed` can also be
  // set alone, for an error that blames no file.
  const reply = (id: string, refusedMedia?: string[], failed = refusedMedia !== undefined, { canonicalId, params } = sees) =>
    ({
      id,
      role: 'assistant',
      metadata: { aiGatewayModel: { params }, finishedAt: new Date(), modelId: canonicalId, ...(failed && { error: {} }), refusedMedia },
      parts: [],
    }) as unknown as SessionMessage
  const standing = (replies: SessionMessage[]) => standingRefusals(replies, sees)
  expect(standing([reply('1', ['a'])])).toEqual(new Set(['a']))
  // The request succeeded without the file, which confirms that the file was the cause.
  expect(standing([reply('1', ['a']), reply('2')])).toEqual(new Set(['a']))
  // Leaving the file out didn't help, so it is no longer held responsible and may be sent again.
  expect(standing([reply('1', ['a']), reply('2', undefined, true)])).toEqual(new Set())
  // The second failure includes what was already left out, so that neither file comes back.
  expect(standing([reply('1', ['a']), reply('2', ['a', 'b']), reply('3')])).toEqual(new Set(['a', 'b']))
  // Another model may be able to read it.
  expect(standing([reply('1', ['a'], true, listedModel('other', { provider: 'anthropic' })), reply('2')])).toEqual(new Set())
  const [first, second, third] = [reply('1'), reply('2'), reply('3', ['a'])]
  // The last successful reply is itself included, and what came before it is cut off.
  expect(sinceAccepted([first, second, third], sees)).toEqual([second, third])
  // Successes of one model say nothing about another, so here nothing is cut off.
  expect(sinceAccepted([first, third], listedModel('other', { provider: 'anthropic' }))).toEqual([first, third])
})

test('a refused file is tried once more if the person sends it again, but not if only the agent reads it again', () => {
  const bytes = Buffer.from('a picture')
  const digest = mediaDigest(bytes)
  const message = (id: string, role: string, part: object, metadata = {}) =>
    ({
      id,
      role,
      metadata: { aiGatewayModel: { params: sees.params }, finishedAt: new Date(), modelId: sees.canonicalId, ...metadata },
      parts: [part],
    }) as never
  // An attachment carries only a path. Its content becomes known when the agent reads that path.
  const sends = (id: string, agentPath: string) => message(id, 'user', { type: 'data-attachments', data: { files: [{ agentPath }] } })
  // Passing `output` replaces the default blob name, so the base64 case below has to be recognized
  // by its bytes.
  const reads = (id: string, filePath: string, output: object = { blob: `blob-${digest}` }) =>
    message(id, 'assistant', { type: 'tool-read_file', output: { state: 'image', filePath, ...output } })
  const refuses = (id: string) => message(id, 'assistant', {}, { error: {}, refusedMedia: [digest] })
  const refused = (...messages: never[]) => standingRefusals(messages, sees).has(digest)
  const before = [sends('1', '/sent/a.png'), reads('2', '/sent/a.png'), refuses('3')]
  expect(refused(...before, reads('4', '/sent/a.png'))).toBe(true)
  // The same bytes under a path that the person never sent are the agent's own doing.
  expect(refused(...before, reads('4', '/pictures/copy.png'))).toBe(true)
  // Sent again but not read yet: nothing links the new path to the refused bytes.
  expect(refused(...before, sends('4', '/sent/a-2.png'))).toBe(true)
  const again = [...before, sends('4', '/sent/a-2.png'), reads('5', '/sent/a-2.png')]
  // Sending and then reading the file together lift the refusal.
  expect(refused(...again)).toBe(false)
  // The path may be the same as before; what counts is that it was sent after the refusal.
  expect(refused(...before, sends('4', '/sent/a.png'), reads('5', '/sent/a.png', { base64Data: bytes.toString('base64') }))).toBe(false)
  expect(refused(...again, refuses('6'))).toBe(true)
  // One sending allows one more try. After the second refusal, reading the same path again changes
  // nothing.
  expect(refused(...again, refuses('6'), reads('7', '/sent/a-2.png'))).toBe(true)
})

test('thoughts encrypted by another model are removed from its replies', () => {
  const thought = (providerMetadata: object) => ({ type: 'reasoning', text: 'Hm', providerMetadata, metadata: {} })
  const reply = (modelId: string, ...parts: object[]) =>
    ({ id: modelId, role: 'assistant', metadata: { modelId, providerId: 'anthropic' }, parts }) as unknown as SessionMessage
  const secret = { openai: { reasoningEncryptedContent: 'x' } }
  // In order: metadata with nothing but a secret, a secret beside something harmless, an empty
  // entry, an item id, a signature, and a secret of the current model itself.
  const messages = [
    reply('other', thought(secret), thought({ ...secret, x: { y: 1 } }), thought({ openai: {} })),
    reply('other', thought({ openai: { itemId: 'rs_1' } }), thought({ anthropic: { signature: 'x' } })),
    reply('quill', thought(secret)),
  ]
  const answer = removeCrossModelReasoningDetails({ messages, model: sees })
  // Two details go from each of the first two replies, which makes four. Their model is listed
  // once.
  expect(answer).toMatchObject({ redactedMessageCount: 2, redactedReasoningDetailsCount: 4, sourceModelIds: ['other'] })
  expect(answer.messages[0].parts.map((part) => 'providerMetadata' in part && part.providerMetadata)).toEqual([
    false,
    { x: { y: 1 } },
    { openai: {} },
  ])
  expect(answer.messages[1].parts.some((part) => 'providerMetadata' in part)).toBe(false)
  // The model's own reply is passed on as the same object, not as a copy.
  expect(answer.messages[2]).toBe(messages[2])
})

test.each([
  ['claude-opus-4.5', /^[\w-]{1,64}$/],
  ['devstral-medium', /^[a-z\d]{9}$/],
])('calls that earlier models gave the same id get unique ids for %s, and keep their results', (id, form) => {
  // The dot and the colon fit neither of the two forms, so the id has to be rewritten in both
  // cases.
  const toolCallId = 'functions.bash:0'
  const step = (value: string): ModelMessage[] => [
    { role: 'assistant', content: [{ type: 'tool-call', toolCallId, toolName: 'bash', input: {} }] },
    { role: 'tool', content: [{ type: 'tool-result', toolCallId, toolName: 'bash', output: { type: 'text', value } }] },
  ]
  const messages = withNormalizedToolCallIds([...step('one'), ...step('two')], listedModel(id))
  const ids = messages.map(({ content }) => (content[0] as { toolCallId: string }).toolCallId)
  // A call and its result still share an id, while the two steps, which began with the same one,
  // no longer do.
  expect([ids[0] === ids[1], ids[2] === ids[3], new Set(ids).size]).toEqual([true, true, 2])
  for (const each of ids) expect(each).toMatch(form)
  // The first step gets the same ids whether or not a second follows, so a growing conversation
  // doesn't rename its earlier calls.
  expect(withNormalizedToolCallIds(step('one'), listedModel(id))).toEqual(messages.slice(0, 2))
})
