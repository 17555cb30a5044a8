/*
 * Decides which images, PDFs, sound and video can go to a model, and puts that into words for it.
 * One table ties a media kind to the feature the model must have, a size limit and advice for when
 * the file can't be sent. A model's feature list is checked against that table, for a single file
 * as well as for the sentences that sort the kinds into readable and not. Sound and video get
 * their kind and MIME type from the file name's extension.
 */
import type { AIGatewayModel, ModelFeature } from '@tesselwick/ai-gateway/lib/model.ts'

export type MediaKind = 'image' | 'pdf' | 'audio' | 'video'
type MediaConfig = { feature: ModelFeature; label: string; maxBytes: number; hint: string }

const MIB = 1024 * 1024
/**
 * maxBytes is compared with the file's own size, before base64 makes it about a third longer.
 */
export const MEDIA_CONFIG: Record<MediaKind, MediaConfig> = {
  image: {
    feature: 'inputImage',
    label: 'Image',
    maxBytes: 50 * MIB,
    hint: 'Work from what command-line tools can tell about it, such as its dimensions and metadata.',
  },
  pdf: {
    feature: 'inputFile',
    label: 'PDF',
    maxBytes: 10 * MIB,
    hint: 'Extract its text with a command-line tool or a script and read that.',
  },
  audio: {
    feature: 'inputAudio',
    label: 'Audio',
    maxBytes: 10 * MIB,
    hint: 'To get at what is said in it, transcribe it to text (the `local-ml` skill does speech-to-text) and read the transcript.',
  },
  video: {
    feature: 'inputVideo',
    label: 'Video',
    maxBytes: 10 * MIB,
    hint: 'Extract what you need from it with command-line tools: still frames as images, the audio as a transcript.',
  },
}

/** In the order in which they are listed to the model. */
const MEDIA_KINDS: readonly { kind: MediaKind; plural: string }[] = [
  { kind: 'image', plural: 'images' },
  { kind: 'pdf', plural: 'PDFs' },
  { kind: 'audio', plural: 'audio files' },
  { kind: 'video', plural: 'video files' },
]

type Reader = Pick<AIGatewayModel, 'features'>
export const canTake = ({ features }: Reader, kind: MediaKind): boolean => features.includes(MEDIA_CONFIG[kind].feature)

/** Tells the model which media it can view, and what to do about the others. */
export function describeReadableMedia(model: Reader): string {
  // A kind lands in exactly one of the two lists: with just inputImage, they are images on one
  // side and PDFs, audio files and video files on the other.
  const pluralsOf = (isReadable: boolean) =>
    MEDIA_KINDS.filter(({ kind }) => canTake(model, kind) === isReadable).map(({ plural }) => plural)
  const [readable, others] = [pluralsOf(true), pluralsOf(false)]
  const all = new Intl.ListFormat('en', { type: 'conjunction' })
  const any = new Intl.ListFormat('en', { type: 'disjunction' })
  // An empty list drops its sentence, so a model that takes all four kinds gets the first one
  // alone.
  return [
    ...(readable.length ? [`You can read ${all.format(readable)} by using this tool.`] : []),
    ...(others.length
      ? [
          `This model cannot take ${any.format(others)} as input, in any format: get at what they hold with other tools instead, such as a transcript of audio or the extracted text of a PDF.`,
        ]
      : []),
  ].join(' ')
}

const AUDIO: Readonly<Record<string, string>> = {
  aac: 'audio/aac',
  aif: 'audio/aiff',
  aiff: 'audio/aiff',
  flac: 'audio/flac',
  m4a: 'audio/mp4',
  mp3: 'audio/mpeg',
  oga: 'audio/ogg',
  ogg: 'audio/ogg',
  opus: 'audio/ogg',
  wav: 'audio/wav',
}
const VIDEO: Readonly<Record<string, string>> = {
  avi: 'video/x-msvideo',
  m4v: 'video/mp4',
  mkv: 'video/x-matroska',
  mov: 'video/quicktime',
  mp4: 'video/mp4',
  mpeg: 'video/mpeg',
  mpg: 'video/mpeg',
  webm: 'video/webm',
}

/** Recognizes sound and video by the file's name. Pictures and PDFs are recognized by their contents. */
export function playableKind(name: string): { kind: 'audio' | 'video'; mimeType: string } | undefined {
  // Without a dot, lastIndexOf gives -1 and the slice starts at 0, so the whole name counts as the
  // extension. "Talk.MP3" becomes "mp3".
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  // hasOwn keeps inherited members out: the extension "constructor" would otherwise find a
  // function here.
  const found = (types: Readonly<Record<string, string>>) => (Object.hasOwn(types, extension) ? types[extension] : undefined)
  const [audio, video] = [found(AUDIO), found(VIDEO)]
  if (audio) return { kind: 'audio', mimeType: audio }
  return video ? { kind: 'video', mimeType: video } : undefined
}
