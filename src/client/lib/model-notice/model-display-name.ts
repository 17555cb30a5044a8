import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'

/** What the app calls a model wherever it names one. The maker is left out: its mark stands beside the name. */
export const modelDisplayName = (id: string, name?: string | null): string =>
  name?.trim() || generateModelName(id.slice(id.lastIndexOf('/') + 1)) || id
