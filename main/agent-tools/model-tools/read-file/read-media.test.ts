/*
 * Checks how pictures and other media reach the model, mostly by calling the tool on files in a
 * chat's work folder and comparing both its text and its output. Pictures are drawn with ffmpeg
 * while the tests run, so they need it on the path. Screenshots, region arithmetic and the wording
 * for regions are tested by calling their functions directly. Expected sizes follow from the
 * preview limits and change with them.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createChatDisk, rule } from '../../../shell/file-system/chat-disk.fixture.ts'
import { toolFs } from '../../../shell/file-system/tool-fs.ts'
import { measureImage } from '../../images/measure-image.ts'
import { callTool, modelWith } from '../call-tool.fixture.ts'
import { describeReadableMedia } from './media.ts'
import { browserScreenshot } from './preview.ts'
import { ReadFile } from './read-file.ts'
import { aimsSomewhere, cropRegion, describeImageSize } from './region.ts'

/**
 * Writes a single frame of ffmpeg's test pattern. The file name's extension picks the format, and
 * -y overwrites an existing file.
 */
const draw = (file: string, size: string) =>
  execFileSync('ffmpeg', ['-y', '-loglevel', 'error', '-f', 'lavfi', '-i', `testsrc2=s=${size}`, '-frames:v', '1', file])

test('the tool says which media the model can see', () => {
  expect(describeReadableMedia(modelWith('inputImage'))).toBe(
    'You can read images by using this tool. This model cannot take PDFs, audio files, or video files as input, in any format: get at what they hold with other tools instead, such as a transcript of audio or the extracted text of a PDF.',
  )
  expect(describeReadableMedia(modelWith('inputImage', 'inputFile', 'inputAudio', 'inputVideo'))).toBe(
    'You can read images, PDFs, audio files, and video files by using this tool.',
  )
})

test('a picture is sent unchanged if it fits, otherwise smaller, and a region is magnified', async () => {
  const disk = createChatDisk()
  const at = (name: string) => path.join(disk.work, name)
  draw(at('small.png'), '1000x600')
  draw(at('large.png'), '4000x2000')
  const read = (filePath: string, region?: object) => callTool(ReadFile, { filePath, ...(region && { region }) })

  // 1000x600 is 600,000 pixels, within both preview limits. Equal base64 shows that the file's own
  // bytes were sent and not a new encoding.
  const small = await read('small.png')
  expect(small.text).toBe('Image ./small.png (1000x600 px)')
  expect(small.output?.base64Data).toBe(readFileSync(at('small.png')).toString('base64'))

  // The pixel limit decides here: the square root of 1,200,000 / 8,000,000 is about 0.3873, which
  // gives 1549x774 after rounding down. The side limit alone would allow 0.392.
  const large = await read('large.png')
  expect(large.text).toMatch(
    /^Image \.\/large\.png \(shown to you at 1549x774 px; the file on disk is 4000x2000 px\)\. Small text .* 1549x774 space/,
  )
  // Measures the bytes that were sent, so that the size named in the text is known to match the
  // picture.
  expect(measureImage(Buffer.from(String(large.output?.base64Data), 'base64'))).toMatchObject({ width: 1549, height: 774 })

  // x2 lies outside the view, which is 1549 wide. The region is cut there, and both the text and
  // the output still name what was asked for.
  const part = await read('large.png', { x1: 1400, y1: 100, x2: 1700, y2: 200 })
  expect(part.text).toMatch(
    /^Image \.\/large\.png -- region \(1400, 100\)-\(1549, 200\) of the 1549x774 view, cropped from the 4000x2000 original and magnified to \d+x\d+; you asked for \(1400, 100\)-\(1700, 200\)/,
  )
  expect(part.output).toMatchObject({ viewWidth: 1549, region: { x2: 1549 }, requestedRegion: { x2: 1700 } })
  // Neither a region of one pixel nor one that covers everything is used as a crop. The text gives
  // the reason.
  expect((await read('small.png', { x1: 0, y1: 0, x2: 1, y2: 1 })).text).toContain('is too small to be a place on the image')
  expect((await read('small.png', { x1: 0, y1: 0, x2: 5000, y2: 5000 })).text).toContain('covers the whole image')
})

test('media that the model cannot see are described, not sent', async () => {
  const disk = createChatDisk()
  const write = (name: string, bytes: Buffer) => writeFileSync(path.join(disk.work, name), bytes)
  draw(path.join(disk.work, 'a.png'), '64x64')
  write('a.pdf', Buffer.from('%PDF-1.7 …'))
  write('a.mp3', Buffer.from('ID3'))
  // The default model takes PDFs and nothing else, so the picture and the sound are refused with
  // the hint for their kind.
  const read = (filePath: string, model = modelWith('inputFile')) => callTool(ReadFile, { filePath }, { model })
  expect(await read('a.pdf')).toMatchObject({ text: 'PDF ./a.pdf', output: { state: 'pdf', mimeType: 'application/pdf' } })
  expect(await read('a.png')).toMatchObject({ output: { state: 'not-shown' }, text: expect.stringContaining('dimensions and metadata') })
  expect(await read('a.mp3')).toMatchObject({ output: { state: 'not-shown' }, text: expect.stringContaining('transcribe it') })
  // Eleven MiB of padding goes over the PDF limit of 10 MiB. The model can take PDFs, so size is
  // the sole reason for this refusal.
  write('a.pdf', Buffer.concat([Buffer.from('%PDF-1.7'), Buffer.alloc(11 * 1024 * 1024)]))
  expect((await read('a.pdf')).text).toContain('larger than 10MB')
})

test('a screenshot is read by the rules, and a missing one is no error', async () => {
  const disk = createChatDisk()
  const closed = disk.at('closed')
  disk.write(path.join(closed, 'x'), '')
  draw(path.join(closed, 'photo.png'), '64x64')
  draw(path.join(disk.work, 'shot.png'), '64x64')
  disk.set({ folders: [rule(closed, 'never')] })
  // The link lies in the work folder but leads into the closed one. Its target is a valid picture,
  // so an undefined result comes from the rule and not from the contents.
  symlinkSync(path.join(closed, 'photo.png'), path.join(disk.work, 'link.png'))
  const tools = await toolFs(await disk.layout())
  expect(await browserScreenshot(tools, path.join(disk.work, 'shot.png'))).toMatchObject({
    width: 64,
    viewWidth: 64,
    mimeType: 'image/png',
  })
  expect(await browserScreenshot(tools, path.join(disk.work, 'link.png'))).toBeUndefined()
  // The failed read is caught and becomes undefined, so the caller gets no exception.
  expect(await browserScreenshot(tools, path.join(disk.work, 'gone.png'))).toBeUndefined()
})

test('a region is limited to the picture, whichever corners are given', () => {
  const view = { width: 1000, height: 500 }
  const file = { width: 4000, height: 2000 }
  // The corners are put in order first, then multiplied by 4, the ratio of file to view: x from
  // 100 to 200 becomes left 400 and width 400.
  expect(cropRegion({ x1: 200, y1: 100, x2: 100, y2: 50 }, view, file)).toEqual({
    region: { x1: 100, y1: 50, x2: 200, y2: 100 },
    crop: { left: 400, top: 200, width: 400, height: 200 },
  })
  // The whole region lies to the right of a view 1000 wide, so nothing is left of it after
  // limiting.
  expect(cropRegion({ x1: 2000, y1: 0, x2: 3000, y2: 100 }, view, file)).toEqual({ ignored: 'too-small' })
  expect(aimsSomewhere({ x1: 0, y1: 0, x2: 1, y2: 1 })).toBe(false)
  expect(describeImageSize({ width: 10, height: 10, region: { x1: 0, y1: 0, x2: 5, y2: 5 }, renderedWidth: 40, renderedHeight: 40 })).toBe(
    ' -- region (0, 0)-(5, 5) of the 10x10 image, magnified to 40x40',
  )
})
