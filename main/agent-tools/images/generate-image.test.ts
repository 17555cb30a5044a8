/*
 * Tests the image tool from the agent's call to the file on disk, against a local server that
 * plays the providers. Each test connects a chat to that server, queues the answers it should
 * give, and then checks the tool's output, the requests that arrived and the files in the work
 * folder. Activity records are caught in `rows` and not written. The cases cover the streamed way,
 * the buffered way, refusals before any request, and the tool's use from a script.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GenerateImageOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/generate-image.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { z } from 'zod'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import { givePlatform } from '../../platform/platform.fixture.ts'
import { CHAT, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import type { CallContext } from '../../shell/contracts.ts'
import { createConnectedChat, modelOf } from '../connected-chat.fixture.ts'
import { callTool } from '../model-tools/call-tool.fixture.ts'
import { GenerateImage } from './generate-image.ts'

const rows: object[] = []
// Vitest moves this mock above the imports. That works because `rows` is touched only when a
// record is made, long after the module has loaded. Both arguments are merged, so a test can check
// them as one object.
vi.mock('@tesselwick/workspace/lib/activity/requests/record-activity.ts', () => ({
  recordActivity: (call: object, entry: object) => rows.push({ ...call, ...entry }),
}))

type Output = z.output<typeof GenerateImageOutputSchema>
/**
 * Draws a real 64x48 test picture with ffmpeg, which therefore has to be installed. Real bytes are
 * needed because the tool measures what it receives.
 */
const draw = (format: string, ...more: string[]) =>
  execFileSync('ffmpeg', [
    '-loglevel',
    'error',
    '-f',
    'lavfi',
    '-i',
    'testsrc2=s=64x48',
    '-frames:v',
    '1',
    ...more,
    '-f',
    'image2',
    '-c:v',
    format,
    'pipe:1',
  ])
const PNG = draw('png')
const JPEG = draw('mjpeg')
const b64_json = PNG.toString('base64')

let provider: Provider
// The list is emptied in place, since the mock holds on to the same array.
beforeEach(async () => {
  rows.length = 0
  provider = await startProvider()
  givePlatform({ apiBaseUrl: () => provider.address })
})
// Without this, the next test would begin with a platform whose server has stopped.
afterEach(async () => {
  givePlatform({})
  await provider.stop()
})
/**
 * A body of server-sent events: each object is one `data:` line, closed by an empty line. The
 * header tells the quality, which the events don't.
 */
const events = (...list: object[]) => ({
  status: 200,
  headers: { 'content-type': 'text/event-stream', 'x-tesselwick-image-quality': 'high' },
  body: list.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''),
})
const frame = { type: 'image_generation.partial_image', b64_json, partial_image_index: 0 }
const completed = {
  type: 'image_generation.completed',
  b64_json,
  model: 'maker/other',
  usage: { input_tokens: 9, output_tokens: 90, total_tokens: 99 },
}

test('a picture from the platform is shown while it is made, and saved where the agent wants it', async () => {
  const { disk } = await createConnectedChat(provider.address, ['tesselwick'])
  // The unknown event in the middle has to be skipped without ending the stream.
  provider.answer(events(frame, { type: 'unknown' }, completed))
  const shown: Output[] = []
  const files: Buffer[] = []
  // Only the aspect ratio is usable here. `best` is no accepted value for the quality and `mood`
  // is no known parameter, so both have to be dropped and named to the agent.
  const input = { prompt: 'A heron', filePath: 'art/heron.png', parameters: { aspect_ratio: '16:9', quality: 'best', mood: 'calm' } }
  const ids = { chatId: CHAT, sessionId: SESSION, messageId: StoreId.newMessageId(), partId: StoreId.newPartId() }
  const running = GenerateImage.execute({ ...ids, input, model: modelOf('tesselwick'), signal: new AbortController().signal })
  // Narrows the type, and fails early if the tool gives back a single result without previews.
  if (!(Symbol.asyncIterator in running)) throw new Error('It tells nothing while it runs')
  for await (const result of running) {
    if (!result.ok) throw result.error
    const output = result.value as Output
    shown.push(output)
    // The file is read while its output is the current one, because a preview's file is gone once
    // the run is over.
    if (output.state === 'success') files.push(readFileSync(path.join(disk.work, output.images[0].filePath)))
  }
  // The preview and the finished picture were sent with the same bytes, so both files have to
  // match the PNG.
  expect(files).toEqual([PNG, PNG])
  expect(shown).toMatchObject([
    { state: 'success', images: [{ filePath: expect.stringContaining('tool-output/'), width: 64 }] },
    {
      appliedParameters: { aspect_ratio: '16:9' },
      images: [{ filePath: './art/heron.png', width: 64, height: 48, sizeBytes: PNG.length }],
      modelIdServed: 'maker/other',
      quality: 'high',
      usage: { totalTokens: 99 },
    },
  ])
  // The preview's folder was removed at the end, and the finished picture needed no place here.
  expect(readdirSync(path.join(disk.work, 'tool-output'))).toEqual([])
  const [{ body, headers, path: asked }] = provider.requests
  // The request holds the one usable parameter and neither of the dropped ones.
  expect([asked, body]).toEqual(['/v1/images', { aspect_ratio: '16:9', model: 'tesselwick/image', n: 1, prompt: 'A heron', stream: true }])
  expect(headers).toMatchObject({ authorization: 'Bearer key-of-tesselwick', 'x-client-session-id': SESSION })
  expect(rows).toMatchObject([
    { chatId: CHAT, imageQuality: 'high', kind: 'image', modelServed: 'maker/other', outputTokens: 90, status: 'finished' },
  ])
  const told = GenerateImage.toModelOutput({ input, output: shown[1], toolCallId: 'call' })
  // The size may be given in B or KB, as it depends on the ffmpeg that drew the picture. The
  // dropped parameters come in the order in which they were requested.
  expect(told.type === 'text' && told.value).toMatch(
    /^Successfully generated image and saved to \.\/art\/heron\.png \d+(?:B|KB) 64x48\n\nNote: these requested .* no effect: quality, mood\. Describe/,
  )
})

/**
 * Calls the tool as a model would. The path has no extension, so the saved name shows which one
 * the tool chose.
 */
const make = (model: ReturnType<typeof modelOf>, more: object = {}) =>
  callTool(GenerateImage, { prompt: 'A heron', filePath: 'heron', ...more }, { model })

// Three cases fail with an HTTP status, the others inside a stream that began well. The largest
// has 107,000,000 base64 characters, which stand for about 80 MB of bytes at three bytes for four
// characters.
test.each([
  ['busy', { status: 429, body: { error: { code: 'concurrency-limit', message: 'Too many at once.' } } }, 'Too many at once.'],
  ['out of credits', { status: 402, body: { error: { code: 'out-of-credits', message: 'No credits are left.' } } }, 'No credits are left.'],
  ['a page of a proxy', { status: 502, body: '<html>' }, 'Image stream failed: HTTP 502'],
  [
    'a refused prompt',
    events({ type: 'error', error: { code: 'moderation_blocked', message: 'This can’t be drawn.' } }),
    'This can’t be drawn.',
  ],
  ['half a stream', events(frame), 'Image stream ended without producing an image'],
  ['an empty stream', events(), 'Image stream ended without producing an image'],
  ['80 MB', events({ ...completed, b64_json: 'A'.repeat(107_000_000) }), 'The answer is larger than a picture of 40 MB'],
])('if the platform answers %s, nothing is saved, and the agent is told why', async (_, answer, message) => {
  const { disk } = await createConnectedChat(provider.address, ['tesselwick'])
  provider.answer(answer)
  const made = await make(modelOf('tesselwick'))
  expect(made).toMatchObject({ output: { state: 'failure', errorMessage: message, errorType: 'api-call' }, text: message })
  expect(existsSync(path.join(disk.work, 'heron.png'))).toBe(false)
  // A failed request is recorded as well, with the message that the agent gets.
  expect(rows).toMatchObject([{ error: message, status: 'failed' }])
})

test('other providers return the finished picture, and receive the source pictures', async () => {
  const { disk } = await createConnectedChat(provider.address, ['openai', 'together'])
  writeFileSync(path.join(disk.work, 'photo.jpg'), JPEG)
  // A picture that breaks off halfway, for the check of source pictures below.
  writeFileSync(path.join(disk.work, 'half.png'), PNG.subarray(0, PNG.length / 2))
  provider.answer({ status: 200, body: { data: [{ b64_json }] } }, { status: 200, body: { data: [{ b64_json: JPEG.toString('base64') }] } })
  // The answer has no quality header, so the quality that was requested is the one reported.
  expect(await make(modelOf('openai'), { parameters: { quality: 'low' } })).toMatchObject({ output: { quality: 'low' } })
  expect(provider.requests[0]).toMatchObject({ path: '/v1/images/generations', body: { quality: 'low', prompt: 'A heron' } })
  // The answer is a JPEG, so `art` becomes `art.jpg`: the extension follows the bytes that came.
  expect(await make(modelOf('openai'), { filePath: 'art', sourceImages: ['photo.jpg'] })).toMatchObject({
    output: { images: [{ filePath: './art.jpg' }], sourceImages: [{ filePath: './photo.jpg' }] },
  })
  // Source pictures make it an edit, which has another address at the provider. The body must be
  // longer than the photo, since it carries it.
  expect(provider.requests[1].path).toBe('/v1/images/edits')
  expect(Buffer.from(provider.requests[1].text).length).toBeGreaterThan(JPEG.length)

  const [half, none] = ['half.png', 'none.png']
  expect(await make(modelOf('openai'), { sourceImages: [half] })).toEqual({ error: expect.stringContaining('./half.png is incomplete') })
  expect(await make(modelOf('openai'), { sourceImages: [none] })).toEqual({ error: expect.stringContaining('No such file') })
  // The limit of this provider is 0, so even one source picture is too many.
  expect(await make(modelOf('together'), { sourceImages: ['photo.jpg'] })).toMatchObject({
    text: 'The Together AI provider supports at most 0 source images per request, but 1 were provided.',
  })
  // One path is outside the chat's folders, one has a file as its parent, and one has a name of
  // 300 characters. All three must be refused before anything is paid for.
  for (const filePath of ['/etc/heron', 'photo.jpg/heron', 'x'.repeat(300)])
    expect(await make(modelOf('openai'), { filePath })).toHaveProperty('error')
  // Only the two successful calls reached the provider.
  expect(provider.requests).toHaveLength(2)
})

// The first two failures come from making the picture and are the tool's text. The third answer
// arrives well but isn't a picture, so it fails on saving and comes as an error.
test.each([
  [{ status: 400, body: { error: { message: 'Not this.' } } }, { text: 'Failed to generate image: Not this.' }],
  [
    { status: 200, body: { data: [{ b64_json: 'A'.repeat(107_000_000) }] } },
    { text: 'Failed to generate image: The answer is larger than a picture of 40 MB' },
  ],
  [
    { status: 200, body: { data: [{ b64_json: btoa('<script>') }] } },
    { error: 'The provider answered something that is not readable as an image, so nothing was saved.' },
  ],
])('a provider’s failure is reported in its own words (%#)', async (answer, told) => {
  const { disk } = await createConnectedChat(provider.address, ['openai'])
  provider.answer(answer)
  expect(await make(modelOf('openai'))).toMatchObject(told)
  // One request means that none of these answers is tried again.
  expect(provider.requests).toHaveLength(1)
  expect(readdirSync(disk.work)).toEqual([])
})

test('a finished picture that can’t be saved where the agent wants it is kept, and the agent is told where', async () => {
  const { disk } = await createConnectedChat(provider.address, ['openai'])
  // A folder takes the name that the JPEG will need. The check beforehand tries `heron.png`, which
  // is free, so the trouble appears only after the picture has been made.
  mkdirSync(path.join(disk.work, 'heron.jpg'))
  provider.answer({ status: 200, body: { data: [{ b64_json: JPEG.toString('base64') }] } })
  const { error = '' } = await make(modelOf('openai'))
  // `[^]` matches line breaks too, so the words before the path may span several lines. The path
  // is relative to the work folder.
  const [, kept] = /^[^]*heron\.jpg\nThe finished image is in \$TESSELWICK_WORK\/(\S+)\. Don't make it again\.$/.exec(error) ?? []
  expect(readFileSync(path.join(disk.work, kept))).toEqual(JPEG)
})

test('a picture’s address from a provider is never opened in the person’s own network', async () => {
  await createConnectedChat(provider.address, ['x-ai'])
  // The address leads back to the test's own server, so opening it would show up as a second
  // request.
  provider.answer({ status: 200, body: { data: [{ url: `${provider.address}/router/admin` }] } })
  expect(await make(modelOf('x-ai'))).toMatchObject({ text: expect.stringContaining('is not allowed') })
  expect(provider.requests.map(({ path: asked }) => asked)).toEqual(['/v1/images/generations'])
})

test('if nothing can make images the agent says so, and it only has the tool where the person can sign in', async () => {
  // This provider is connected but has no model for images.
  await createConnectedChat(provider.address, ['anthropic'])
  const made = await make(modelOf('anthropic'))
  expect(made).toMatchObject({ output: { errorType: 'no-image-model' }, text: expect.stringContaining('free Tesselwick account') })
  // Without a platform there is no account to offer, so the tool itself is not available.
  givePlatform({})
  expect(await make(modelOf('anthropic'))).toEqual({ error: 'images.generate is not available on this computer.' })
})

test('a script gets the saved files, or the reason why there are none', async () => {
  await createConnectedChat(provider.address, ['openai'])
  const stop = new AbortController()
  // Holds only what the capability reads. The asker has no part id, as in a call from a script.
  const context = { asker: {}, callingModel: async () => modelOf('openai'), chatId: CHAT, sessionId: SESSION, signal: stop.signal }
  const ask = () => GenerateImage.capability.run?.({ prompt: 'A heron', filePath: 'heron' }, context as unknown as CallContext)
  // The third answer aborts the caller's signal while its request is under way, and only then
  // fails.
  provider.answer({ status: 200, body: { data: [{ b64_json }] } }, { status: 400, body: { error: { message: 'Not this.' } } }, () => {
    stop.abort()
    return { status: 500 }
  })
  expect(await ask()).toEqual({
    images: [{ path: './heron.png', size_bytes: PNG.length, width: 64, height: 48 }],
    model: 'gpt-image-2.6-flare',
  })
  await expect(ask()).rejects.toThrow('Failed to generate image: Not this.')
  // The provider answered with a 500, but the stop goes before it, in the error as in the record.
  await expect(ask()).rejects.toThrow('The image was cancelled.')
  expect(rows).toMatchObject([{ status: 'finished' }, { status: 'failed' }, { status: 'stopped' }])
})
