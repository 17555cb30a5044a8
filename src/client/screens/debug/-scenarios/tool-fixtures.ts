/*
 * Builds calls of the common tools, and failures of the gateway, from the few values in which
 * samples differ. No tool runs: a builder returns the input together with a ready output, and
 * playback decides when each becomes visible. The outputs are checked against the types of the
 * real tools, so a change to a tool's schema surfaces here as a type error. Dates, usage and
 * provider are shared constants, which keeps samples alike between runs.
 */
import { OUR_MODELS, OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { z } from 'zod'
import type { EditFileOutput, ReadFileOutput, WriteFileOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/files.ts'
import type { GenerateImageOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/generate-image.ts'
import type { LoadSkillOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/load-skill.ts'
import type { WebFetchOutputSchema, WebSearchOutputSchema, WebSearchResults } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import type { MessageError } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { CallAct } from './acts.ts'

// Complete calls of the common tools, for scenarios. `streamed` is how much of the path, address or name the model has written when the
// call first appears.

const MODIFIED_AT = Date.UTC(2026, 1, 12, 9, 30)
/**
 * Three fields are picked, so the rest of the configuration doesn't end up in the samples.
 */
const { displayName, id, type } = OUR_PROVIDER_CONFIG
const OUR_PROVIDER = { displayName, id, type }
const NO_USAGE = { inputTokens: 0, outputTokens: 0, totalTokens: 0 }
const SKILLS_FOLDER = '/Users/maren/Documents/Tesselwick/Skills'
/**
 * What `read` returns unless a sample brings its own content, whatever the extension of the file.
 */
const CSV = ['region,revenue', 'north,48200', 'south,51150'].join('\n')

/**
 * Narrows the search results to the variant whose sources carry a text.
 */
type Excerpts = Extract<WebSearchResults, { kind: 'excerpts' }>['sources']
const wikipedia = (page: string) => `https://en.wikipedia.org/wiki/${page}`
/**
 * Stands in when `searched` gets no results. `searchedForSummary` takes its first entry, so the
 * list must not become empty.
 */
const SOURCES: Excerpts = [
  { title: 'Where a legend belongs', text: 'A label beside its line is read faster than a legend.', url: wikipedia('Chart') },
  {
    title: 'Stacked or grouped bars',
    text: 'Grouped bars compare parts; stacked bars compare wholes.',
    url: wikipedia('Bar_chart'),
    publishedDate: '2026-02-11',
  },
  {
    title: 'Axes that do not start at zero',
    text: 'A bar that is cut at its foot shows a difference larger than it is.',
    url: wikipedia('Misleading_graph'),
  },
  {
    title: 'Colour as the only distinction',
    text: 'One reader in twelve men cannot tell red from green.',
    url: wikipedia('Color_blindness'),
    publishedDate: '2026-01-04',
  },
  { title: 'How many gridlines a chart needs', text: 'Gridlines help only where values are read off.', url: wikipedia('Chartjunk') },
]

type Explained = { explanation: string }
/**
 * If this is missing, the call first appears without any input. An empty string counts as given.
 */
type Streamed = { streamed?: string }

/** The input while its last field is still being written, if the sample shows that. */
const writing = (explanation: string, field: string, streamed: string | undefined, before: object = {}) =>
  streamed === undefined ? {} : { streamed: { ...before, explanation, [field]: streamed } }

type Edited = Explained & Streamed & { filePath: string; newString: string; oldString: string }
export function edited({ explanation, filePath, newString, oldString, streamed }: Edited): CallAct {
  // The hunk header counts one line on each side, which fits strings without line breaks. Changing
  // `a` to `b` ends the diff with `-a` and `+b`.
  const diff = [
    `Index: ${filePath}`,
    '='.repeat(67),
    `--- ${filePath}`,
    `+++ ${filePath}`,
    '@@ -1,1 +1,1 @@',
    `-${oldString}`,
    `+${newString}`,
  ].join('\n')
  return {
    kind: 'call',
    type: 'tool-edit_file',
    input: { explanation, filePath, newString, oldString },
    output: { diff, filePath, modifiedAt: MODIFIED_AT } satisfies EditFileOutput,
    ...writing(explanation, 'filePath', streamed),
  }
}

export function fetched({ explanation, streamed, text, url }: Explained & Streamed & { text: string; url: string }): CallAct {
  return {
    kind: 'call',
    type: 'tool-web_fetch',
    input: { explanation, url },
    output: { contentType: 'text/html', format: 'markdown', state: 'success', text, truncated: false, url } satisfies z.infer<
      typeof WebFetchOutputSchema
    >,
    ...writing(explanation, 'url', streamed),
  }
}

type Generated = Explained & {
  /**
   * Given without an extension, because the output adds `.png`: `charts/a` becomes `charts/a.png`.
   */
  filePath: string
  parameters?: Record<string, boolean | number | string>
  prompt: string
  sourceImages?: readonly string[]
}
export function generated({ explanation, filePath, parameters = {}, prompt, sourceImages = [] }: Generated): CallAct {
  // Used for the created image and for its sources, so the paths of both are checked. A bad path
  // throws as soon as the sample is built.
  const imageAt = (path: string) => ({ filePath: relativePath(path), modifiedAt: MODIFIED_AT })
  return {
    kind: 'call',
    type: 'tool-generate_image',
    input: { explanation, filePath, parameters, prompt, sourceImages },
    output: {
      appliedParameters: parameters,
      images: [{ ...imageAt(`${filePath}.png`), height: 1024, sizeBytes: 245_760, width: 1024 }],
      modelId: OUR_MODELS.image.id,
      provider: OUR_PROVIDER,
      quality: 'low',
      sourceImages: sourceImages.map(imageAt),
      state: 'success',
      usage: NO_USAGE,
    } satisfies z.infer<typeof GenerateImageOutputSchema>,
  }
}

/** Images are in the chat's folder. */
function relativePath(path: string): string {
  // Refuses a leading slash, backslash or tilde, a drive such as `C:`, and any segment that is
  // exactly `..`. So `a/../b` throws, while `a..b` passes.
  if (/^([/\\~]|[a-z]:)/i.test(path) || path.split(/[/\\]/).includes('..')) throw new Error(`Not a path within a chat’s folder: ${path}`)
  return path
}

export function loadedSkill({ content, explanation, name, streamed }: Explained & Streamed & { content?: string; name: string }): CallAct {
  // The name fills the folder, both name fields and, if no content is given, the heading.
  return {
    kind: 'call',
    type: 'tool-load_skill',
    input: { explanation, name },
    output: {
      content: content ?? `# ${name}\n\nWhat this skill is for and how to use it.`,
      contentTruncated: false,
      files: ['scripts/run.py'],
      name,
      origin: 'workspace',
      skillDir: `${SKILLS_FOLDER}/${name}`,
      skillName: name,
      state: 'success',
      truncated: false,
    } satisfies z.infer<typeof LoadSkillOutputSchema>,
    ...writing(explanation, 'name', streamed),
  }
}

export function read({
  content = CSV,
  explanation,
  filePath,
  streamed,
}: Explained & Streamed & { content?: string; filePath: string }): CallAct {
  // The partial input covers the path, while the output is complete from the start and stays
  // hidden until the call finishes.
  return {
    kind: 'call',
    type: 'tool-read_file',
    input: { explanation, filePath },
    output: fileContents(filePath, content),
    ...writing(explanation, 'filePath', streamed),
  }
}

/**
 * Lines are counted by splitting at line breaks: the default CSV has 3, and a trailing break would
 * count as one more.
 */
const fileContents = (filePath: string, content: string): ReadFileOutput => ({
  content,
  filePath,
  firstLine: 1,
  modifiedAt: MODIFIED_AT,
  state: 'text',
  totalLines: content.split('\n').length,
})

export function readImage({ explanation, filePath }: Explained & { filePath: string }): CallAct {
  // Has the same type as the calls of `read`; the `state` of the output tells an image from text.
  // The viewed size equals the image's own size.
  return {
    kind: 'call',
    type: 'tool-read_file',
    input: { explanation, filePath },
    output: {
      base64Data: '',
      filePath,
      height: 600,
      mimeType: 'image/png',
      modifiedAt: MODIFIED_AT,
      state: 'image',
      viewHeight: 600,
      viewWidth: 1000,
      width: 1000,
    } satisfies ReadFileOutput,
  }
}

/**
 * Shared by both search samples, which fill different variants of `results`.
 */
type SearchOutput = z.infer<typeof WebSearchOutputSchema>
type Searched = Explained & { query: string; results?: readonly { title: string; url: string; publishedDate?: string }[] }
export function searched({ explanation, query, results }: Searched): CallAct {
  // Each given result gets a made-up text, so `Trams` says `What Trams says.` Only missing results
  // fall back to the samples; an empty list stays empty and shows a search that found nothing.
  const sources = results?.map((result) => ({ ...result, text: `What ${result.title} says.` })) ?? SOURCES
  return {
    kind: 'call',
    type: 'tool-web_search',
    input: { explanation, query },
    output: { results: { kind: 'excerpts', sources }, state: 'success' } satisfies SearchOutput,
  }
}

export function searchedForSummary({ explanation, query, text }: Explained & { query: string; text: string }): CallAct {
  // A summary carries its text once for the whole answer, so its source needs just a title and an
  // address.
  const [{ title, url }] = SOURCES
  return {
    kind: 'call',
    type: 'tool-web_search',
    input: { explanation, query },
    output: {
      results: {
        kind: 'summary',
        modelId: OUR_MODELS.text.id,
        provider: OUR_PROVIDER,
        sources: [{ title, url }],
        text,
        usage: { inputTokens: 50, outputTokens: 80, totalTokens: 130 },
      },
      state: 'success',
    } satisfies SearchOutput,
  }
}

export function wrote({ content, explanation, filePath, streamed }: Explained & Streamed & { content: string; filePath: string }): CallAct {
  // `content` is put ahead of the path in the partial input too, which keeps the same order of
  // fields as in the finished one.
  return {
    kind: 'call',
    type: 'tool-write_file',
    input: { content, explanation, filePath },
    output: { content, filePath, isNewFile: true, modifiedAt: MODIFIED_AT } satisfies z.infer<typeof WriteFileOutputSchema>,
    ...writing(explanation, 'filePath', streamed, { content: '' }),
  }
}

type Refusal = {
  classification?: string
  code: string
  /**
   * Spread last into the error of the response body, so a `retryable` in here replaces the default
   * of false.
   */
  details?: Readonly<Record<string, unknown>>
  message: string
  name: string
  statusCode: number
}
/** A failure in the format of the platform's gateway. */
export function platformFailure({ classification, code, details, message, name, statusCode }: Refusal): MessageError {
  // The message and code are needed in the body as the gateway would send them, and the message is
  // repeated outside it. A missing classification leaves no key behind.
  return {
    ...(classification !== undefined && { classification }),
    kind: 'api-call',
    message,
    name,
    responseBody: JSON.stringify({ error: { code, message, retryable: false, ...details } }),
    statusCode,
    url: 'https://gateway.example/v1/chat/completions',
  }
}
