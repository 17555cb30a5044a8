import { displayLocale } from '../../../../kit/tools/display-locale.ts'

// The text tracks that a player reads along with a film: captions, and the pictures of its timeline.

/** The label for a file's captions, or undefined if they don't belong to the video. */
export function captionsLabel(video: string, file: string): string | undefined {
  const stem = video.replace(/\.[^.]*$/, '')
  const rest = file.toLowerCase().startsWith(stem.toLowerCase()) ? file.slice(stem.length) : ''
  const language = /^(?:\.([a-z]{2,3}(?:-[a-z0-9]+)*))?\.(?:srt|vtt)$/i.exec(rest)
  if (!language) return undefined
  if (!language[1]) return 'Captions'
  try {
    return new Intl.DisplayNames(displayLocale, { type: 'language' }).of(language[1]) ?? language[1]
  } catch {
    // The text isn't a language code.
    return language[1]
  }
}

/** Converts captions to WebVTT. The older SRT format writes its times with a comma. */
export function webVttOf(text: string): string {
  const lines = text.replace(/^\uFEFF/, '').replaceAll(/\r\n?/g, '\n')
  if (lines.startsWith('WEBVTT')) return lines
  return `WEBVTT\n\n${lines.replaceAll(/(\d\d:\d\d:\d\d),(\d{3})/g, '$1.$2')}`
}

type Storyboard = { columns: number; count: number; frameHeight: number; frameWidth: number; interval: number }

/** Makes one cue for each frame, with the frame's place on the sheet. */
export function storyboardTrack({ columns, count, frameHeight, frameWidth, interval }: Storyboard, sheet: string): string {
  const cues = Array.from({ length: count }, (_, index) => {
    const place = [(index % columns) * frameWidth, Math.floor(index / columns) * frameHeight, frameWidth, frameHeight]
    return `${clock(index * interval)} --> ${clock((index + 1) * interval)}\n${sheet}#xywh=${place.join(',')}`
  })
  return ['WEBVTT', ...cues].join('\n\n')
}

const clock = (seconds: number) => {
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0')
  return `${two(seconds / 3600)}:${two((seconds / 60) % 60)}:${two(seconds % 60)}.${String(Math.floor((seconds % 1) * 1000)).padStart(3, '0')}`
}
