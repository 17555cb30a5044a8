// Keeps code from starting programs past `startProgram`, for the linter (.oxlintrc.json, "jsPlugins"). Only that finds them where no agent can
// have put any.
import path from 'node:path'

/** The files that may use Node.js' own functions for this. */
const MAY_START = new Set([
  'packages/shared/src/processes/start-program.ts',
  // Agents' programs, in a sandbox and with the agent's own PATH.
  'main/shell/launch/process/start-child.ts',
  // These start the app's own modules, or a program by its full path.
  'main/agent-tools/bash-call/originals/large-files.ts',
  'main/base/jobs/job-processes.ts',
  'main/shell/changes/keeper/keeper-process.ts',
  'main/shell/changes/keeping.ts',
  'main/files/actions/exclusive-rename/rename-at-once.ts',
])
const OUTSIDE_THE_APP = /^(?:build|tests)\/|\.config\.ts$|\.(?:test|bench|fixture)\.tsx?$/

/** Whether a file, named from the project's root with `/`, may import a module. */
export const mayImport = (file: string, wanted: string): boolean =>
  !/^(?:node:)?child_process$/.test(wanted) || MAY_START.has(file) || OUTSIDE_THE_APP.test(file)

const root = path.resolve(import.meta.dirname, '..')
const message =
  'Start programs with `runProgram` or packages/shared/src/processes/start-program.ts. The list in build/started-programs.ts says who else may.'
type Import = { source?: { value?: unknown } | null; importKind?: string }
type Context = { filename: string; report(found: { node: unknown; message: string }): void }
const byName = {
  create(context: Context) {
    const file = path.relative(root, context.filename).split(path.sep).join('/')
    const check = (node: Import) => {
      const wanted = node.source?.value
      if (node.importKind !== 'type' && typeof wanted === 'string' && !mayImport(file, wanted)) context.report({ node, message })
    }
    return { ImportDeclaration: check, ExportNamedDeclaration: check, ExportAllDeclaration: check, ImportExpression: check }
  },
}
export default { meta: { name: 'programs' }, rules: { 'by-name': byName } }
