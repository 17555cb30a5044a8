/*
 * Checks each named app in turn and puts the ones that need the user on a single card. `askFor`
 * turns a slug into a connected, asked or failure result, `execute` records the card from these
 * results, and `toModelOutput` words the same results for the model. One app that fails doesn't
 * stop the others: its reason travels beside the card and into the model's text.
 */
import { ok } from '@tesselwick/shared/result.ts'
import type { ToolModelOutput } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import {
  askedOnCard,
  ConnectAppInputSchema,
  ConnectAppOutputSchema,
  type ConnectAppInput,
  type ConnectAppResult,
} from '@tesselwick/workspace/lib/agent-tools/tools/connect-app.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { chatAsks } from '../asks/chat-asks.ts'
import { askedApps, type AskedApp, type AskedApps, type ConnectionStanding } from '../asks/services.ts'
import { defineCapability } from '../capabilities/capability.ts'
import { modelTool } from './model-tool.ts'
import { ROLE_REFUSAL } from './role-refusal.ts'

const DESCRIPTION = `Asks the user to connect one or several apps that are set up: to give a key, to sign in, or to let a local server run. They see a card, and your turn ends on it; you are woken with a note when every app on it is answered.

- When the work needs several apps, name all of them in one call, so that one card asks for them.
- Never ask for a key or a password in the conversation.`

/**
 * Its `kind` keys both the standings and the texts below, so a new kind doesn't compile until each
 * table has an entry for it.
 */
type Asked = Extract<ConnectAppResult, { state: 'asked' }>

export const ConnectApp = modelTool(
  defineCapability({
    name: 'apps.connect',
    summary: 'Asks the user to connect apps.',
    input: ConnectAppInputSchema,
    where: { available: () => askedApps() !== undefined, roles: ['chat'], roleRefusal: ROLE_REFUSAL },
    surfaces: {
      tool: {
        name: TOOL_NAMES.connectApp,
        description: DESCRIPTION,
        readOnly: false,
        output: ConnectAppOutputSchema,
        timeoutMs: () => 60_000,
        async execute({ chatId, input, messageId, partId, sessionId }) {
          // Stops before anything is recorded when neither field names an app.
          const slugs = slugsOf(input)
          if (!slugs.length) return { ok: false, error: new Error('Name the app to connect in `slug`, or several in `slugs`.') }
          const results: ConnectAppResult[] = []
          // One after the other, so the results keep the order of the slugs, and an app's standing
          // is recorded before the next app is looked at.
          for (const slug of slugs) results.push(await askFor(slug))
          // A failure carries only the slug, because an app that couldn't be loaded has no known
          // name.
          const notOnCard = results.flatMap((result) => (result.state === 'failure' ? [{ reason: result.message, slug: result.slug }] : []))
          await chatAsks().recordSignIn({
            apps: askedOnCard({ results }).map(({ name, slug }) => ({ name, slug })),
            asker: { chatId, messageId, partId, sessionId },
            ...(notOnCard.length > 0 && { notOnCard }),
          })
          // Succeeds even when every app failed. The failures stay in `results`, and
          // `toModelOutput` is what presents them to the model as an error.
          return ok({ results })
        },
        toModelOutput: ({ input, output: { results } }) => {
          const [only] = results
          // The wording for one app needs one result and one distinct slug in the input. `slug:
          // 'a'` with `slugs: ['a']` still counts as one, because `slugsOf` drops the duplicate.
          return only && results.length === 1 && slugsOf(input).length <= 1
            ? oneAppModelOutput(only, appCommand())
            : cardModelOutput(results)
        },
      },
    },
  }),
)

/**
 * The single slug goes first, and a `Set` keeps the first place of a duplicate: `slug: 'b'` with
 * `slugs: ['a', 'b']` gives `['b', 'a']`.
 */
const slugsOf = ({ slug, slugs = [] }: ConnectAppInput) => Array.from(new Set([...(slug ? [slug] : []), ...slugs]))
/**
 * The texts need a command name even when `askedApps()` returns nothing at the time they are
 * written.
 */
const appCommand = () => askedApps()?.command ?? 'tesselwick app'

/** Checks whether an app can go on a card, and returns its row. */
async function askFor(slug: string): Promise<ConnectAppResult> {
  const apps = askedApps()
  if (!apps) return { state: 'failure', slug, message: 'Apps are not available in this context.' }
  const loaded = await apps.load(slug)
  if (!loaded.ok)
    return { state: 'failure', slug, message: `${loaded.error.message} Set the app up first (\`${apps.command} new\`), then ask.` }
  const app = loaded.value
  const { name } = app
  // Comes before the guide check, so a connected app is reported as usable even if its guide still
  // has prompts left.
  if (app.isConnected) return { state: 'connected', slug, name }
  // Only `api` apps are held back for their guide; the other types go straight on to their kind.
  const unfinished = app.type === 'api' ? await guideFailure(apps, app) : undefined
  if (unfinished) return { state: 'failure', slug, message: unfinished }
  const kind = kindOf(app)
  // Must stay ahead of `recordConnection`, so that an app refused here doesn't get a new standing.
  // It doesn't apply to `web`, although that kind is recorded as `needs-sign-in` too.
  if (kind === 'sign-in' && !apps.maySignIn()) return { state: 'failure', slug, message: 'Sign-in is not available in this context.' }
  // An app of kind `none` waits for nothing from the user, so it has no standing to record. It is
  // still returned as `asked`, and the texts below tell the model to run the test itself.
  if (kind !== 'none') await apps.recordConnection(slug, STANDINGS[kind])
  return {
    state: 'asked',
    slug,
    name,
    kind,
    ...(app.site && { site: app.site }),
    ...(kind === 'run' && app.runs && { runs: app.runs }),
    ...(kind === 'web' && app.url && { url: app.url }),
  }
}

const STANDINGS: Record<Exclude<Asked['kind'], 'none'>, ConnectionStanding> = {
  key: 'needs-key',
  run: 'needs-approval',
  'sign-in': 'needs-sign-in',
  web: 'needs-sign-in',
}

/**
 * The type is looked at before `auth`, so a local server that uses `oauth` is still `run`. Any
 * `auth` other than `oauth` and `none` ends as `key`.
 */
function kindOf({ auth, type }: AskedApp): Asked['kind'] {
  if (type === 'web') return 'web'
  if (type === 'mcp-local') return 'run'
  if (auth === 'oauth') return 'sign-in'
  return auth === 'none' ? 'none' : 'key'
}

/** Returns why an app can't be connected yet, if the agent still has to write its guide. */
async function guideFailure(apps: AskedApps, { name, slug }: AskedApp): Promise<string | undefined> {
  const { command } = apps
  const written = await apps.guide(slug)
  // The quotes around `EOF` keep the shell from expanding `$` and backticks inside the guide.
  const writeLine = `Write it yourself with \`${command} guide ${slug} <<'EOF'\` (the whole guide on stdin), then ask again.`
  if (!written)
    return `The guide is missing: what ${name} is for, the endpoints a request needs, and what a request has to get right. ${writeLine}`
  // Undefined means that the guide holds nothing back, and `askFor` goes on to the kind.
  if (!written.promptsLeft.length) return undefined
  const left = written.promptsLeft.map((prompt) => `"${prompt}"`).join(' ')
  return `The guide still has prompts \`${command} new\` left, a few lines each from what you know about ${name}. ${writeLine} Still there: ${left}`
}

/** Returns what the model reads after a call that named one app. */
function oneAppModelOutput(result: ConnectAppResult, command: string): ToolModelOutput {
  if (result.state === 'failure') return { type: 'error-text', value: result.message }
  const { name, slug } = result
  if (result.state === 'connected') return { type: 'text', value: `${name} is already connected; no card was shown. Use it.` }
  // After a key the model has to run the test itself, while `run` and `sign-in` apps connect on
  // their own. The texts differ there, so keep each in step with what its kind really does.
  const text: Record<Asked['kind'], string> = {
    key: `A card asking the user for a key for ${name} is in the conversation. Your turn ended on it: you will be woken with a note when they save it or decline, and \`${command} test ${slug}\` is the next step then. Do not poll, and do not test before the note.`,
    none: `${name} needs no sign-in. Run \`${command} test ${slug}\` to connect it.`,
    run: `A card asking the user to let ${name}'s server run on this machine is in the conversation. Your turn ended on it: you will be woken with a note when they allow it or decline, and the app installs and connects on its own when they do. Do not poll, and do not test before the note.`,
    'sign-in': `A card asking the user to sign in to ${name} is in the conversation. Your turn ended on it: you will be woken with a note when they have signed in or declined, and the app connects on its own when they do. Do not poll, and do not test before the note.`,
    web: `A card asking the user to sign in to ${name} on the web is in the conversation: it opens the sign-in in the window's browser. Your turn ended on it: you will be woken with a note when they say they are signed in or decline, and the app is connected then. Do not poll, and do not test before the note.`,
  }
  return { type: 'text', value: text[result.kind] }
}

/** Returns what the model reads after a call that named several apps. */
function cardModelOutput(results: readonly ConnectAppResult[]): ToolModelOutput {
  const rows = askedOnCard({ results })
  const failed = results.filter(({ state }) => state === 'failure').length
  // An app with a row adds no line here, since the sentence about the card already names it. The
  // others each need a line, or the model wouldn't learn why they have no row.
  const lines = results.flatMap((result) => {
    if (result.state === 'connected') return [`- ${result.name} is already connected, so it has no row. Use it.`]
    if (result.state === 'failure') return [`- ${result.slug} is not on the card and is not connected: ${result.message}`]
    return result.kind === 'none'
      ? [`- ${result.name} needs no sign-in, so it has no row. Run \`${appCommand()} test ${result.slug}\` to connect it.`]
      : []
  })
  // Put in front once the other lines exist, so the model reads about the card first. It is left
  // out when no app got a row.
  if (rows.length)
    lines.unshift(
      `One card asking the user to connect ${rows.map(({ name, slug }) => `${name} (${slug})`).join(', ')} is in the conversation, a row for each. Your turn ended on it. You are woken once, when every row is answered, with a note saying which apps they connected, as which account where it is known, and which they skipped. Do not poll, and do not test before the note.`,
    )
  // Only for a mixed outcome: with one failure among three apps the advice is added, with three
  // among three it is not, and the whole answer becomes an error instead.
  if (failed > 0 && failed < results.length)
    lines.push(
      'The user cannot connect an app that is not on the card. Fix each one now and ask for it with connect_app on its own, or tell the user, in your line, that it is not connected and why.',
    )
  return { type: failed === results.length ? 'error-text' : 'text', value: lines.join('\n') }
}
