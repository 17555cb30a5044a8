/** Folders that programs fill with thousands of files and nobody edits. */
export const FILLED_BY_PROGRAMS: ReadonlySet<string> = new Set(['node_modules', '.venv', '__pycache__'])
