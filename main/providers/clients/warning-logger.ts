import type { LogWarningsFunction, Warning } from 'ai'
import { logger } from '../../base/logger.ts'

/**
 * Logs each kind of warning of the model library once per provider. Every request contains the whole history, so a single old part would
 * otherwise cause a warning in every turn, and some warnings quote it.
 */
export function installAISDKWarningLogger() {
  const seen = new Set<string>()
  const log: LogWarningsFunction = ({ model, provider, warnings }) => {
    for (const warning of warnings) {
      const summary = summarizeWarning(warning)
      const key = `${provider ?? ''}\0${summary}`
      if (seen.has(key)) continue
      seen.add(key)
      const where = [provider, model].filter(Boolean).join(' / ')
      logger.warn(`AI SDK warning${where && ` (${where})`}: ${summary}`)
    }
  }
  globalThis.AI_SDK_LOG_WARNINGS = log
}

/** Names the kind and the setting, but never what the warning quotes. */
function summarizeWarning(warning: Warning): string {
  switch (warning.type) {
    case 'compatibility':
    case 'unsupported':
      return `${warning.type} feature ${warning.feature}`
    case 'deprecated':
      return `deprecated setting ${warning.setting}`
    default:
      return warning.type
  }
}
