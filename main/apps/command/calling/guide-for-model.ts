import type { AppInfo } from '../../../../src/shared/apps/manifest.ts'
import { lookupAppCredential } from '../../connections/credentials.ts'
import { redactorFor } from '../../connections/redaction.ts'
import { readAppGuide } from '../../records/read-apps.ts'
import { mcpGuide, type ServerGuidance } from './server-guidance.ts'

/** The guide of a server's app in the form in which it is handed over, counted as read, and looked for again. */
export async function guideForModel(app: AppInfo, guidance: ServerGuidance | undefined): Promise<string | undefined> {
  const guide = mcpGuide(app, guidance, await readAppGuide(app.slug))
  const key = lookupAppCredential(app.slug, app.manifest)
  return guide && redactorFor(app.slug, app.manifest, key.kind === 'ok' ? key.value : undefined)(guide)
}
