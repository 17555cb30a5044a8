import path from 'node:path'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

/** Folders of what installs, builds and the app itself leave. */
export const SKIPPED: ReadonlySet<string> = new Set([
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

/** Files that programs keep beside the person's. */
const NOISE = /^(?:\.DS_Store|Thumbs\.db|desktop\.ini|\.~.*|~\$.*|.*~|.*\.(?:lock|pyc|swp|tmp))$/

/** Whether a path is one that somebody works on, rather than what a program needs for itself. */
export const isTheWork = (hostPath: string): boolean =>
  !NOISE.test(path.basename(hostPath)) && !hostPath.split(path.sep).some((name) => SKIPPED.has(name))
