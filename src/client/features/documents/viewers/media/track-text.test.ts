/*
 * Checks the pure text functions behind the players' tracks: which files count as a video's
 * captions, how captions become WebVTT, and where each timeline frame lies.
 */
import { expect, test } from 'vitest'
import { captionsLabel, storyboardTrack, webVttOf } from './track-text.ts'

// "film 2.srt" shares the stem, but what follows it must start with a dot.
test.each([
  ['film.srt', 'Captions'],
  ['Film.VTT', 'Captions'],
  ['film.de.srt', 'German'],
  ['film 2.srt', undefined],
  ['film.txt', undefined],
  ['other.vtt', undefined],
])('%s next to film.mp4 is its %s', (name, label) => {
  expect(captionsLabel('film.mp4', name)).toBe(label)
})

test('older captions are converted to the player’s format', () => {
  expect(webVttOf('\uFEFF1\r\n00:00:01,500 --> 00:00:02,000\r\nWell, 1,500 of them\r\n')).toBe(
    'WEBVTT\n\n1\n00:00:01.500 --> 00:00:02.000\nWell, 1,500 of them\n',
  )
})

// The fractional interval must carry into minutes and hours, and the third frame wraps to the
// second row.
test('each step of a video has its frame on the sheet', () => {
  const track = storyboardTrack({ columns: 2, count: 3, frameHeight: 108, frameWidth: 192, interval: 1800.5 }, 'https://files/sheet')
  expect(track.split('\n\n').slice(1)).toEqual([
    '00:00:00.000 --> 00:30:00.500\nhttps://files/sheet#xywh=0,0,192,108',
    '00:30:00.500 --> 01:00:01.000\nhttps://files/sheet#xywh=192,0,192,108',
    '01:00:01.000 --> 01:30:01.500\nhttps://files/sheet#xywh=0,108,192,108',
  ])
})
