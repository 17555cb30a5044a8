import type { AppInfo } from '../../../../src/shared/apps/manifest.ts'
import { lookupAppCredential } from '../../connections/credentials.ts'
import { redactorFor } from '../../connections/redaction.ts'
import { readAppGuide } from '../../records/read-apps.ts'
import { mcpGuide, type ServerGuidance } from './server-guidance.ts'

/** An app server's guide in the form in which the model gets it. Used both to mark the guide as read and to look for it in the window. */
export async function guideForModel(app: AppInfo, guidance: ServerGuidance | undefined): Promise<string | undefined> {
  const guide = mcpGuide(app, guidance, await readAppGuide(app.slug))
  const key = lookupAppCredential(app.slug, app.manifest)
  return guide && redactorFor(app.slug, app.manifest, key.kind === 'ok' ? key.value : undefined)(guide)
}
