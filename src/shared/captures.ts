import { z } from 'zod'

const text = z.string()
const number = z.number()

/** The position and label of an element. */
const ElementSchema = z.object({ h: number, label: text, w: number, x: number, y: number })
export type CapturedElement = z.infer<typeof ElementSchema>

/** With more elements, this data wouldn't fit into the part of the file that lists read. */
export const MAX_ELEMENTS = 300

const BuildSchema = z.object({
  env: z.enum(['development', 'preview', 'production']),
  version: text,
  name: text.optional(),
  branch: text.optional(),
  commit: text.optional(),
})
export type CaptureBuild = z.infer<typeof BuildSchema>

/** The data that a picture of a window contains about itself. */
export const CaptureMetaSchema = z.object({
  build: BuildSchema,
  chatId: text.optional(),
  chatTitle: text.optional(),
  /** In the picture's own pixels, the outermost first. Empty after the picture was edited. */
  elements: z.array(ElementSchema),
  os: z.object({ arch: text, platform: text, release: text }),
  screen: text,
  takenAt: number,
  theme: text,
  window: z.object({ height: number, width: number }),
  workspace: text.optional(),
  zoom: number,
  edited: z.literal(true).optional(),
})
export type CaptureMeta = z.infer<typeof CaptureMetaSchema>

export type Capture = {
  /** The file's name in the folder of captures. */
  name: string
  /** When the picture was taken or last changed. */
  stamp: number
  /** Missing if the file doesn't contain any. */
  meta?: CaptureMeta
}

/** What a window reports when it is captured. Positions are in the window's own pixels. */
export const CaptureContextSchema = z.object({
  chatId: text.optional(),
  chatTitle: text.max(1000).optional(),
  elements: z.array(ElementSchema).max(MAX_ELEMENTS),
  screen: text.max(200),
  theme: text.max(50),
  viewport: z.object({ height: number, width: number }),
  workspace: text.max(1000).optional(),
  zoom: number,
})
export type CaptureContext = z.infer<typeof CaptureContextSchema>
