import { z } from 'zod'

const FieldsSchema = z.record(z.string(), z.unknown())

/** One thing that happened shortly before a problem. */
const BreadcrumbSchema = z.object({
  category: z.string(),
  data: FieldsSchema.optional(),
  level: z.string(),
  message: z.string(),
  timestamp: z.number(),
})
export type Breadcrumb = z.infer<typeof BreadcrumbSchema>

const FrameSchema = z.object({
  /** The file as the stack named it, the home folder read as "~". */
  absPath: z.string(),
  colno: z.int().optional(),
  /** "app:///" and the place inside the app for the app's own files, else the same as `absPath`. */
  filename: z.string(),
  function: z.string(),
  inApp: z.boolean().optional(),
  lineno: z.int().optional(),
  /** The package, or the app's own file without what changes from build to build. */
  module: z.string().optional(),
})
export type EventFrame = z.infer<typeof FrameSchema>

const LinkedExceptionSchema = z.object({
  data: FieldsSchema.optional(),
  /** The oldest call first, the frame that threw last. */
  frames: z.array(FrameSchema),
  mechanism: z.object({
    /** 0 for the captured error, then in the order of discovery. */
    exceptionId: z.int(),
    parentId: z.int().optional(),
    source: z.string().optional(),
    type: z.string(),
    synthetic: z.literal(true).optional(),
    isGroup: z.literal(true).optional(),
  }),
  rawStack: z.string(),
  type: z.string(),
  value: z.string(),
})
export type LinkedException = z.infer<typeof LinkedExceptionSchema>

/** One captured problem: what was thrown, where, how it was caught, how often it was seen and what came before. */
export const ExceptionEventSchema = z.object({
  area: z.string(),
  /** The oldest first. */
  breadcrumbs: z.array(BreadcrumbSchema),
  /** The ids of what was at work. */
  context: z.record(z.string(), z.string()),
  /** The environment at the capture. */
  contexts: FieldsSchema,
  count: z.int(),
  data: FieldsSchema.optional(),
  /** The deepest linked error first, the captured one last. */
  exceptions: z.array(LinkedExceptionSchema),
  /** Two events with the same fingerprint are one problem. */
  fingerprint: z.string().regex(/^[0-9a-f]{32}$/),
  firstAt: z.number(),
  lastAt: z.number(),
  handled: z.boolean(),
  id: z.string().regex(/^[0-9a-f]{32}$/),
  level: z.string(),
  mechanism: z.string(),
  process: z.string(),
  timestamp: z.number(),
})
export type ExceptionEvent = z.infer<typeof ExceptionEventSchema>
