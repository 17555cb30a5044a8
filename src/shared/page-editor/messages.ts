import { z } from 'zod'

/** A page asks whether it is open for editing; the answer comes on the same channel. */
export const PAGE_EDITOR_BOOT_CHANNEL = 'page-editor:boot'
export const THE_EDITOR_IS_NOT_BUILT = 'The editor is not built.'

/**
 * What the person typed in a page before its editor was there, each time with the place where they had pressed before, in the page's own
 * pixels. Without one, the words belong where the caret was.
 */
const EarlyWordsSchema = z.array(z.object({ text: z.string(), pressed: z.object({ x: z.number(), y: z.number() }).optional() }))
export type EarlyWords = z.infer<typeof EarlyWordsSchema>
/** These keys stand among the words as one letter too, which nobody types. */
export const EARLY_KEYS: Partial<Record<string, string>> = {
  Backspace: '\b',
  Delete: '\x7F',
  Enter: '\n',
  Tab: '\t',
  ArrowUp: '\uF700',
  ArrowDown: '\uF701',
  ArrowLeft: '\uF702',
  ArrowRight: '\uF703',
  Home: '\uF729',
  End: '\uF72B',
}

/** What the editor in a page begins with. */
const PageEditorBootSchema = z.object({
  /** The editor's own script. */
  bundle: z.string(),
  name: z.string(),
  os: z.enum(['mac', 'windows', 'linux']),
  src: z.string(),
  /** The page may load nothing that lies beside it. */
  isAlone: z.boolean(),
  /** What the editor said of itself before the page was loaded again. */
  state: z.unknown(),
  version: z.string(),
  typed: EarlyWordsSchema,
})
export type PageEditorBoot = z.infer<typeof PageEditorBootSchema>

/** What the editor asks of the window. */
export const EditorAskSchema = z.discriminatedUnion('ask', [
  z.object({ ask: z.literal('save'), text: z.string(), baseVersion: z.string(), state: z.unknown() }),
  z.object({ ask: z.literal('reload'), text: z.string(), state: z.unknown() }),
])
/** What it asks of the main process: pictures are too large to go by the window. */
export const PictureAskSchema = z.object({ ask: z.literal('addPicture'), name: z.string(), content: z.string() })
export type EditorAsk = z.infer<typeof EditorAskSchema> | z.infer<typeof PictureAskSchema>
export type SaveAnswer = { ok: true; version: string } | { ok: false; content: string; version: string }

/** What the window asks of the editor. */
export const SessionAskSchema = z.discriminatedUnion('ask', [
  z.object({ ask: z.literal('take'), content: z.string(), version: z.string() }),
  /** Answers once everything is saved. */
  z.object({ ask: z.literal('finish') }),
  /** The window took this while the page was on its way. Answers once the page is drawn. */
  z.object({ ask: z.literal('type'), words: EarlyWordsSchema }),
  /** The person wants a failed save tried again. */
  z.object({ ask: z.literal('saveAgain') }),
])
export type SessionAsk = z.infer<typeof SessionAskSchema>
const TakeAnswerSchema = z.object({ overlapped: z.boolean(), lost: z.string().optional(), isChanged: z.boolean() })
export type TakeAnswer = z.infer<typeof TakeAnswerSchema>

/** Either side's questions and answers, as they travel. */
export const EditorMessageSchema = z.union([
  z.object({ type: z.literal('request'), id: z.int(), request: z.unknown() }),
  z.object({ type: z.literal('answer'), id: z.int(), result: z.unknown().optional(), error: z.string().optional() }),
  /** The editor has begun: what was said to it before is lost. */
  z.object({ type: z.literal('ready') }),
  /** Another text was on disk as the editor saved, and came in. */
  z.object({ type: z.literal('taken'), taken: TakeAnswerSchema }),
  /** There is no editor, and why. */
  z.object({ type: z.literal('failed'), reason: z.string() }),
  /** The editor says what it holds, as its page goes. */
  z.object({ type: z.literal('keep'), text: z.string(), baseVersion: z.string(), state: z.unknown() }),
  /** All that the person typed since the page was on its way to be loaded anew. */
  z.object({ type: z.literal('typed'), words: EarlyWordsSchema }),
])
export type EditorMessage = z.infer<typeof EditorMessageSchema>

/** How long either side waits for an answer. */
export const ANSWER_WITHIN_MS = 10_000
