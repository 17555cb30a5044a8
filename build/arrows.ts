// The rooms of the project and what each may import, for the linter (.oxlintrc.json, "jsPlugins").
// The first entry whose folder fits a file is its room.
// Tests, their fixtures and benches may also use what `tests/` offers.
import path from 'node:path'

/** The parts of the packages that run anywhere, since they import nothing of Node. */
const ANYWHERE = [
  'packages/shared',
  'packages/ai-gateway',
  ...[
    'ids',
    'session-message',
    'transcript',
    'agent-tools',
    'chat-list/rows',
    'activity/action-log/person-action.ts',
    'activity/requests/activity-row.ts',
    'activity/turns',
  ].map((room) => `packages/workspace/src/lib/${room}`),
]
/**
 * The rooms of the main process, the lowest first: each may use those before it. If a lower room needs something of a higher one, that
 * either moves below both or is handed down (`packages/shared/src/joint.ts`).
 */
const MAIN = [
  'base',
  'permissions',
  'shell',
  'spelling',
  'draft-files',
  'uploads',
  'guests',
  'files',
  'file-versions',
  'platform',
  'providers',
  'notices',
  'desktop-services',
  'runtimes',
  'agent-tools',
  'memories',
  'projects',
  'diagnostics',
  'agent',
  'transcript',
  'agent-browser',
  'apps',
  'browser-session',
  'upgrades',
].map((name) => `main/${name}`)

/** The rooms of the windows, in the same order: the kit knows nothing of this app, and `common` is what several features share. */
const CLIENT = [
  'kit',
  ...[
    'base',
    'file-visuals',
    'links',
    'screen-names',
    'settings',
    'modals',
    'problem-reports',
    'errors',
    'tabs',
    'chats',
    'files',
    'pictures',
    'code-blocks',
    'markdown',
    'providers',
    'pages',
    'models',
    'comments',
    'attachments',
  ].map((name) => `common/${name}`),
  ...[
    'documents',
    'providers',
    'updates',
    'setup',
    'apps',
    'browser',
    'chat',
    'files',
    'activity',
    'notices',
    'feedback',
    'settings',
    'command-menu',
  ].map((name) => `features/${name}`),
  'screens',
  'window',
].map((name) => `src/client/${name}`)
/** What every file of a window may use. */
const BELOW_WINDOWS = [...ANYWHERE, 'packages/desktop/src/page', 'packages/desktop/src/types', 'src/shared']

/** `types` may be imported as types only; `tests` are further rooms that its tests may use. */
type Room = { at: string; may: string[]; types?: string[]; never?: string[]; tests?: string[] }
const ROOMS: Room[] = [
  { at: 'packages/shared', may: [] },
  { at: 'packages/ai-gateway', may: ['packages/shared'] },
  { at: 'packages/workspace', may: ['packages/shared', 'packages/ai-gateway'] },
  { at: 'packages/desktop/src/page', may: ['packages/shared', 'packages/desktop/src/types'] },
  { at: 'packages/desktop', may: ['packages/shared'] },
  { at: 'src/shared', may: ANYWHERE },
  ...MAIN.map((at, place) => ({
    at,
    may: ['packages', 'src/shared', 'page-editor/guest', ...MAIN.slice(0, place)],
    types: ['main/room.ts'],
    never: ['main/app'],
    tests: ['main', 'build'],
  })),
  // The files that put the rooms together. A folder that is not in the list above may import nothing.
  ...['app', 'entry.ts', 'room.ts', 'shell-worker.ts'].map((name) => ({ at: `main/${name}`, may: ['main', 'packages', 'src/shared'] })),
  { at: 'main', may: [], never: ['main'] },
  ...CLIENT.map((at, place) => ({
    at,
    may: [...BELOW_WINDOWS, 'src/client/tokens.css', ...CLIENT.slice(0, place)],
    types: ['main'],
    tests: ['main', 'src/client'],
  })),
  // What starts a window. A folder that is not in the list above may import nothing.
  ...['entry.ts', 'start.tsx'].map((name) => ({ at: `src/client/${name}`, may: [...BELOW_WINDOWS, 'src/client'], types: ['main'] })),
  { at: 'src/client', may: [], never: ['src/client'], tests: ['main'] },
  { at: 'bridge', may: ['packages/desktop/src/page', 'packages/desktop/src/types', 'src/shared'] },
  { at: 'page-editor', may: ['packages/shared', 'src/shared'] },
  { at: 'tests', may: [''] },
]
const inside = (file: string, folder: string) => folder === '' || file === folder || file.startsWith(`${folder}/`)

/** Returns why `file` must not import `target` (both from the project's root, with `/`), or undefined if it may. */
export function refusal(file: string, target: string, typesOnly: boolean): string | undefined {
  const room = ROOMS.find(({ at }) => inside(file, at))
  if (!room) return undefined
  const allowed = [
    room.at,
    ...room.may,
    ...(typesOnly ? (room.types ?? []) : []),
    ...(/\.(?:test|bench|fixture)\.tsx?$|scenes\.tsx$/.test(file) ? ['tests', ...(room.tests ?? [])] : []),
  ]
  const fits = allowed.some((folder) => inside(target, folder)) && !room.never?.some((folder) => inside(target, folder))
  if (fits) return undefined
  return `${room.at} may not import ${target}. The lists in build/arrows.ts say what it may.`
}

/** Returns the project's own file behind an import, or undefined for an external package. */
export function targetOf(file: string, wanted: string): string | undefined {
  if (wanted.startsWith('#')) return wanted.slice(1)
  if (wanted.startsWith('.')) return path.posix.join(path.posix.dirname(file), wanted)
  const own = /^@tesselwick\/([^/]+)\/?(.*)$/.exec(wanted)
  return own ? `packages/${own[1]}/src/${own[2]}` : undefined
}

const root = path.resolve(import.meta.dirname, '..')
type Import = { source?: { value?: unknown } | null; importKind?: string; exportKind?: string }
type Context = { filename: string; report(found: { node: unknown; message: string }): void }
const arrows = {
  create(context: Context) {
    const file = path.relative(root, context.filename).split(path.sep).join('/')
    const check = (node: Import) => {
      const wanted = node.source?.value
      if (typeof wanted !== 'string') return
      const target = targetOf(file, wanted)
      const message = target && refusal(file, target, node.importKind === 'type' || node.exportKind === 'type')
      if (message) context.report({ node, message })
    }
    return { ImportDeclaration: check, ExportNamedDeclaration: check, ExportAllDeclaration: check, ImportExpression: check }
  },
}
export default { meta: { name: 'rooms' }, rules: { arrows } }
