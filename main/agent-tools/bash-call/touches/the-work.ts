import path from 'node:path'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

/** Folders that installers, build tools and the app itself create. */
const SKIPPED: ReadonlySet<string> = new Set([
  '.cache',
  '.git',
  '.gradle',
  '.mypy_cache',
  '.next',
  '.pnpm-store',
  '.pytest_cache',
  '.ruff_cache',
  '.turbo',
  '.venv',
  '__pycache__',
  'node_modules',
  CHAT_FOLDER_NAMES.toolOutput,
])

/** Files that programs keep beside the person's own. */
const NOISE = /^(?:\.DS_Store|Thumbs\.db|desktop\.ini|\.~.*|~\$.*|.*~|.*\.(?:lock|pyc|swp|tmp))$/

/** Whether somebody works on this path, rather than a program needing it for itself. */
export const isTheWork = (hostPath: string): boolean =>
  !NOISE.test(path.basename(hostPath)) && !hostPath.split(path.sep).some((name) => SKIPPED.has(name))
