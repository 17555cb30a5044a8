import { accessOf, newAccessLines, wantsDebugger, type Access } from './access.ts'
import type { ExtensionVersion } from './version.ts'

type ChosenVersion = {
  /** The newest version that needs no more access than was agreed to. */
  loadable: ExtensionVersion | null
  /** The newest version, if the person must first agree to these lines. */
  awaiting: { version: ExtensionVersion; lines: string[] } | null
}

/** Decides which of an extension's versions may run. They must be sorted newest first. */
export function chooseVersion(versions: readonly ExtensionVersion[], granted: Access): ChosenVersion {
  const mayRun = versions.filter(({ manifest }) => !wantsDebugger(manifest))
  const newLines = (version: ExtensionVersion) => newAccessLines(granted, accessOf(version.manifest))
  const loadable = mayRun.find((version) => newLines(version).length === 0) ?? null
  const [newest] = mayRun
  return { loadable, awaiting: newest && newest !== loadable ? { version: newest, lines: newLines(newest) } : null }
}
