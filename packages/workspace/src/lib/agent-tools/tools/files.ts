import { z } from 'zod'
import { ImagePreviewSchema } from './bash.ts'

/** Whether another program seemed to have the file open. */
const isOpenElsewhere = z.boolean().optional()

export const WriteFileInputSchema = z.object({
  filePath: z.string().describe('The path of the file to write. Generate this after explanation.'),
  content: z.string().describe('The content to write to the file'),
})

export const WriteFileOutputSchema = z.object({
  content: z.string(),
  /** The path as the agent sees it. */
  filePath: z.string(),
  isNewFile: z.boolean(),
  isOpenElsewhere,
  modifiedAt: z.number(),
  /** Somebody else had renamed, moved or deleted the file that the agent knew there. */
  wasGone: z.boolean().optional(),
})

export const EditFileInputSchema = z.object({
  filePath: z.string().describe('The path of the file to change. Generate this after explanation.'),
  oldString: z.string().describe('The text to replace, exactly as it stands in the file.'),
  newString: z.string().describe('The text to put in its place.'),
  replaceAll: z.boolean().optional().describe('Replace every occurrence instead of the only one.'),
})
export type EditFileInput = z.infer<typeof EditFileInputSchema>

export const EditFileOutputSchema = z.object({
  filePath: z.string(),
  /** The change as a unified diff. */
  diff: z.string(),
  isOpenElsewhere,
  modifiedAt: z.number(),
})
export type EditFileOutput = z.infer<typeof EditFileOutputSchema>

/** A rectangle of a picture, in pixels of the picture that the model was shown. */
const RegionSchema = z.object({ x1: z.number(), y1: z.number(), x2: z.number(), y2: z.number() })
export type Region = z.infer<typeof RegionSchema>

export const ReadFileInputSchema = z.object({
  filePath: z.string().describe('The path of the file or folder to read. Generate this after explanation.'),
  offset: z.number().optional().describe('For a text file: the first line to read, counted from 1.'),
  limit: z.number().optional().describe('For a text file: how many lines to read.'),
  region: RegionSchema.optional().describe(
    'For an image: the corners of a rectangle to magnify, in pixels of the image as it was shown to you. Leave it out to see the whole image.',
  ),
})
export type ReadFileInput = z.infer<typeof ReadFileInputSchema>

const read = { filePath: z.string(), isOpenElsewhere, modifiedAt: z.number() }
const bytes = { ...read, mimeType: z.string(), base64Data: z.string(), blob: z.string().optional() }

export const ReadFileOutputSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('text'),
    ...read,
    /** The lines as they are in the file, except that long ones are cut. */
    content: z.string(),
    /** Counted from 1. */
    firstLine: z.number(),
    totalLines: z.number(),
    /** The limit that ended the reading before the end of the file. */
    stoppedAt: z.enum(['limit', 'bytes']).optional(),
    linesCut: z.boolean().optional(),
    /** The call asked for a region, but text files have none. */
    regionIgnored: z.boolean().optional(),
  }),
  z.object({
    state: z.literal('folder'),
    ...read,
    /** The names in the folder. Those of subfolders end with a slash. */
    entries: z.array(z.string()),
    totalEntries: z.number(),
  }),
  z.object({
    state: z.literal('image'),
    ...bytes,
    ...ImagePreviewSchema.partial().pick({ width: true, height: true, viewWidth: true, viewHeight: true }).shape,
    region: RegionSchema.optional(),
    /** The region that was asked for, if another one was shown. */
    requestedRegion: RegionSchema.optional(),
    regionIgnored: z.enum(['whole-image', 'too-small']).optional(),
    renderedWidth: z.number().optional(),
    renderedHeight: z.number().optional(),
  }),
  z.object({ state: z.literal('pdf'), ...bytes }),
  z.object({ state: z.literal('audio'), ...bytes }),
  z.object({ state: z.literal('video'), ...bytes }),
  /** The file exists but can't be shown: the model doesn't accept its type, or it is too large or damaged. `message` says what to do. */
  z.object({ state: z.literal('not-shown'), filePath: z.string(), message: z.string() }),
  z.object({
    state: z.literal('does-not-exist'),
    filePath: z.string(),
    /** Similarly named paths in the same folder. */
    similar: z.array(z.string()).optional(),
  }),
])
export type ReadFileOutput = z.infer<typeof ReadFileOutputSchema>
