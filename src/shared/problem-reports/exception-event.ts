import { z } from 'zod'

const FieldsSchema = z.record(z.string(), z.unknown())

/** An event shortly before a problem. */
const BreadcrumbSchema = z.object({
  category: z.string(),
  data: FieldsSchema.optional(),
  level: z.string(),
  message: z.string(),
  timestamp: z.number(),
})
export type Breadcrumb = z.infer<typeof BreadcrumbSchema>

const FrameSchema = z.object({
  /** The file's path in the stack, with "~" for the home folder. */
  absPath: z.string(),
  colno: z.int().optional(),
  /** "app:///" and the path within the app for its own files, otherwise the same as `absPath`. */
  filename: z.string(),
  function: z.string(),
  inApp: z.boolean().optional(),
  lineno: z.int().optional(),
  /** The package, or the app's own file without the parts of its name that differ between builds. */
  module: z.string().optional(),
})
export type EventFrame = z.infer<typeof FrameSchema>

const LinkedExceptionSchema = z.object({
  data: FieldsSchema.optional(),
  /** The oldest call first. The last frame is the one that threw. */
  frames: z.array(FrameSchema),
  mechanism: z.object({
    /** 0 for the recorded error. Linked errors are numbered in the order in which they are found. */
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

/** A recorded problem: what was thrown and where, how it was caught, how often it occurred and what happened before. */
export const ExceptionEventSchema = z.object({
  area: z.string(),
  /** The oldest first. */
  breadcrumbs: z.array(BreadcrumbSchema),
  /** The ids of what was in use, such as the chat. */
  context: z.record(z.string(), z.string()),
  /** The environment when the problem was recorded. */
  contexts: FieldsSchema,
  count: z.int(),
  data: FieldsSchema.optional(),
  /** The deepest linked error first, the recorded one last. */
  exceptions: z.array(LinkedExceptionSchema),
  /** Events with the same fingerprint are the same problem. */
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
