import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { ifThere } from '../../agent-tools/capabilities/abilities.ts'

/** What the model is told of the command before it ever runs it. */
export const agentBrowserCommandDescription = (): string =>
  [
    'Control a browser to navigate the web, interact with pages, and extract content.',
    "The first agent-browser command in a session returns agent-browser's guide with its output, led by what differs in this app; read it before the next command. `agent-browser skills get core` prints it again.",
    "A bash call whose last page-changing command (open, click, press, select, check, back, ...) is not followed by a read of the page ends with the page's interactive snapshot, or only what changed in it, so act on those refs instead of running `snapshot -i` after it.",
    `IMPORTANT: Never fabricate specific or deep URLs from memory -- they change and training data is stale. Well-known root domains are fine; for anything more specific, ${ifThere(TOOL_NAMES.webSearch, `use \`${TOOL_NAMES.webSearch}\` first to discover`) || 'search first for'} the correct URL before opening the browser.`,
    "Drives the in-app browser, which is the only browser available: this build cannot reach the user's own Chrome, their profiles or logins, or any browser running outside the app.",
    'Do NOT pass session, config, namespace, or plugin flags; those are managed automatically.',
  ].join('\n')
