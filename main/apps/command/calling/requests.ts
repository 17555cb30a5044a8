/*
 * Sends one HTTP request to a connected API app and turns the answer into text, parsed JSON or a
 * saved file. A run first refuses input that holds the mark of a removed key, then looks up the
 * app and its key, and builds from that key the redactor that service text goes through before it
 * is handed on. Key apps and apps with a direct sign-in part ways only in the inner send. A 401 is
 * checked against the sign-in before it is reported as a lost one; other error statuses normally
 * come back as ordinary answers, which render turns into an exit code and notes.
 */
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { parseJson } from '@tesselwick/shared/parse-json.ts'
import { z } from 'zod'
import { signsInDirectly } from '../../../../src/shared/apps/manifest.ts'
import { cleanedFile, nameInAddress } from '../../../agent-tools/capabilities/answer-files.ts'
import { CapabilityFailure, defineCapability } from '../../../agent-tools/capabilities/capability.ts'
import { performAppRequest, type ApiAnswer } from '../../connections/perform-app-request.ts'
import { MAX_FILE_BYTES } from '../../connections/request-url.ts'
import { redactorFor, withoutHalfKey } from '../../connections/redaction.ts'
import { MAX_REFUSAL_LENGTH } from '../../connections/standing.ts'
import { noteKeyRefused, noteSignInLost, signInStillHolds } from '../../checks/sign-in-checks.ts'
import { credentialFor, redactValue, refuseRemovedKey, taskNeedsChat } from './failures.ts'
import { requestGate } from './guide-gates.ts'
import { connectedApp, SlugSchema, type AppOf } from './require-app.ts'
import { requestLimit } from './server-guidance.ts'

const METHODS = ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'] as const
const REQUEST_LIMIT_MS = 5 * 60_000
/**
 * Tested before FILE_TYPE and mostly unanchored, so image/svg+xml counts as text because of its
 * "xml", although it also starts with "image/".
 */
const TEXT_TYPE = /^text\/|json|xml|javascript|urlencoded/i
/**
 * A type that matches neither pattern, such as application/octet-stream, is judged by its body: a
 * NUL or a replacement character before the end makes it a file.
 */
const FILE_TYPE = /^(?:audio|font|image|video)\/|pdf|zip/i

export const appRequest = defineCapability({
  name: 'app.request',
  summary: "Sends one HTTP request to an API app. Its key is added; the app's guide says what there is.",
  input: z.object({
    app: SlugSchema,
    method: z.preprocess((given) => (typeof given === 'string' ? given.toUpperCase() : given), z.enum(METHODS)),
    path: z.string().describe("Relative to the app's address, with its query."),
    params: z.record(z.string(), z.string()).optional().describe('Query parameters, each as <key>=<value>.'),
    body: z.json().optional().describe('Sent as it is where it is a text, and as JSON otherwise.'),
  }),
  output: z.object({
    status: z.number(),
    content_type: z.string(),
    body: z.json(),
    truncated: z.boolean().optional(),
    saved: z.boolean().optional().describe('The answer was a file. The body says where it is now.'),
    location: z.string().optional(),
  }),
  gate: ({ app }, context) => requestGate(app, context),
  // The query is cut off, so GET with "/items?limit=5" is named "GET /items".
  appCall: ({ app, method, path }) => ({ app, tool: `${method} ${path.split('?', 1)[0]}` }),
  async run({ app: slug, body, method, params, path }, { files, role, signal }) {
    // All three places are checked together, before anything is looked up or sent. Omitted params
    // or body do no harm here, since JSON writes them as null inside the array.
    refuseRemovedKey([path, params, body])
    const app = await connectedApp(slug, 'api', role)
    if ('kind' in app) throw new CapabilityFailure(app.message, { kind: 'refused' })
    const { manifest } = app
    // The credential is left out here because only key apps get it, in send. The body is compared
    // with undefined, not tested for truth, so null, false, 0 and an empty text are still sent;
    // null goes out as the text "null".
    const request = {
      manifest,
      method,
      path,
      signal: requestLimit(signal, REQUEST_LIMIT_MS),
      ...(files && { isFile: (contentType: string) => files.isWanted || !TEXT_TYPE.test(contentType) }),
      ...(params && { params }),
      ...(body !== undefined && { body: bodyText(body) }),
    }
    const key = credentialFor(app, role)
    const redact = redactorFor(slug, manifest, key)
    // send closes over key and redact, so it can only be called once both are set.
    const result = await send(request)
    if (!result.ok) throw new CapabilityFailure(redact(result.error.message))
    // An API may also answer 401 for something that only this account isn't allowed to do.
    const mayBeLost = result.value.status === 401 && manifest.auth.kind !== 'none'
    // If the sign-in still holds, the 401 falls through and is returned like any other answer, so
    // the agent can read what the service said.
    if (mayBeLost && !(await signInStillHolds({ ...app, credential: key }, requestLimit(signal)))) {
      // Redaction comes before the cut. The other way round, a key split at the limit would no
      // longer match and its first part would stay in the message.
      const said = redact(result.value.bodyText).trim().slice(0, MAX_REFUSAL_LENGTH)
      if (signsInDirectly(manifest)) noteSignInLost(slug)
      else noteKeyRefused({ ...app, credential: key }, `The service answered 401${said ? `: ${said}` : '.'}`)
      // taskNeedsChat gives undefined for any role but a task, so the chat gets the advice to use
      // connect_app.
      throw (await taskNeedsChat(slug, role, { reason: 'unauthorized' })) ?? new CapabilityFailure(needsAnother(app, said))
    }
    const answer = result.value
    const isDone = answer.status >= 200 && answer.status < 300
    // When a file was asked for, an error page must not be saved in its place, so any status
    // outside 200 to 299 fails here, redirects included.
    if (files?.isWanted && !isDone)
      throw new CapabilityFailure(
        `The service answered ${answer.status}, so no file was written.\n${redact(answer.bodyText).trim()}`.trimEnd(),
      )
    // A binary answer without a place for files, or with an error status, also goes to answerOf,
    // which throws for it. A 404 with image/png ends that way.
    if (!files || !isDone || !(files.isWanted || isFile(answer))) return answerOf(answer, redact)
    const { contentType, file, status } = answer
    if (!file) throw new CapabilityFailure(`The file is larger than ${formatBytes(MAX_FILE_BYTES)}, so it was not saved.`)
    const said = await files.save({ bytes: await cleanedFile(file, redact), name: nameInAddress(path), mimeType: contentType })
    // The body is now a sentence about the file, not the answer itself. The saved mark keeps
    // responseText from quoting it when the content type is JSON.
    return { status, content_type: contentType, body: redact(said), saved: true }

    async function send(sent: typeof request) {
      if (!signsInDirectly(manifest)) return performAppRequest({ ...sent, credential: key })
      const { performSignedInRequest } = await import('../../oauth/signed-in-request.ts')
      const { SignInNeededError } = await import('../../oauth/errors.ts')
      try {
        return (await performSignedInRequest(slug, sent)).result
      } catch (error) {
        // Otherwise connect_app, where the agent is sent next, would find the app still connected.
        if (error instanceof SignInNeededError) noteSignInLost(slug)
        const why = messageOf(error)
        throw (await taskNeedsChat(slug, role, { cause: error })) ?? new CapabilityFailure(redact(why))
      }
    }
  },
  text: (answer) => responseText(answer),
  render(answer) {
    const { location, status, truncated } = answer
    const notes = [
      ...(status >= 400 ? [`The service answered ${status}.`] : []),
      ...(location ? [`It sends on to ${location}, which was not followed.`] : []),
      ...(truncated ? ['The answer is longer; this is its beginning. Ask for less at once.'] : []),
    ]
    // Notes go to stderr so that stdout holds only the answer and can be piped on. A redirect
    // exits with 0 and a note; 400 and above exit with 1.
    return { exitCode: status >= 400 ? 1 : 0, stdout: `${responseText(answer)}\n`, stderr: notes.length ? `${notes.join('\n')}\n` : '' }
  },
  surfaces: {
    cli: { words: ['app', 'request'], positional: ['app', 'method', 'path'], stdin: 'body' },
    script: { positional: ['app', 'method', 'path'] },
  },
})

/**
 * Inserts the service's words as given, so the caller must redact and shorten them first.
 */
const needsAnother = ({ manifest, slug }: AppOf<'api'>, said: string) =>
  `The service no longer takes the ${signsInDirectly(manifest) ? 'sign-in' : 'key'} of "${slug}": it answered 401. Ask the user for another with connect_app.${said ? ` It said: ${said}` : ''}`

/** Whether an answer can't be read as a text. Its last character may have been cut in half. */
const isFile = ({ bodyText, contentType }: Pick<ApiAnswer, 'bodyText' | 'contentType'>) =>
  !TEXT_TYPE.test(contentType) && (FILE_TYPE.test(contentType) || /\0|\uFFFD(?!$)/.test(bodyText))

function answerOf({ bodyText, contentType, location, status, truncated }: ApiAnswer, redact: (text: string) => string) {
  if (isFile({ bodyText, contentType }))
    throw new CapabilityFailure(`The service answered ${status} with ${contentType || 'bytes'}. Only text can be handed over.`)
  // A cut answer may end in the middle of the key, which redaction of the whole key would miss, so
  // that end is dealt with first.
  const text = redact(truncated ? withoutHalfKey(bodyText) : bodyText)
  // Parsing can bring out a key that JSON escapes hid in the raw text, which is why the parsed
  // value is redacted once more below.
  const value = contentType.includes('json') && !truncated ? parsed(text) : undefined
  return {
    status,
    // If the JSON was cut or is invalid, it is labelled as text. Otherwise it would be shown as one long JSON string.
    content_type: value === undefined && contentType.includes('json') ? 'text/plain' : contentType,
    body: value === undefined ? text : redactValue(value, redact),
    ...(truncated && { truncated }),
    ...(location !== undefined && { location: redact(location) }),
  }
}

/**
 * Gives undefined for invalid JSON, which stays distinct from null, the valid result of the text
 * "null".
 */
function parsed(text: string): z.infer<ReturnType<typeof z.json>> | undefined {
  try {
    return parseJson(text, String) as z.infer<ReturnType<typeof z.json>>
  } catch {
    return undefined
  }
}

/** A request's body in the form in which the service gets it. */
const bodyText = (body: unknown): string => (typeof body === 'string' ? body : (JSON.stringify(body) ?? ''))

/** A response's text as the service sent it. A JSON string keeps its quotes. */
const responseText = ({ body, content_type: type, saved }: { body: unknown; content_type: string; saved?: boolean | undefined }): string =>
  typeof body === 'string' && type.includes('json') && !saved ? JSON.stringify(body) : bodyText(body)
