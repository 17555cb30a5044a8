import { accessOf, newAccessLines, type Access } from './access.ts'
import type { ExtensionVersion } from './version.ts'

type ChosenVersion = {
  /** The newest version that asks for nothing beyond what was agreed. */
  loadable: ExtensionVersion | null
  /** The newest version, where it waits until the person agrees to these lines. */
  awaiting: { version: ExtensionVersion; lines: string[] } | null
}

/** Which of an extension's versions, newest first, may run. */
export function chooseVersion(versions: readonly ExtensionVersion[], granted: Access): ChosenVersion {
  const newLines = (version: ExtensionVersion) => newAccessLines(granted, accessOf(version.manifest))
  const loadable = versions.find((version) => newLines(version).length === 0) ?? null
  const [newest] = versions
  return { loadable, awaiting: newest && newest !== loadable ? { version: newest, lines: newLines(newest) } : null }
}
