import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'

/** Returns the name of a model as the app shows it everywhere. It doesn't include the maker, whose logo is next to it. */
export const modelDisplayName = (id: string, name?: string | null): string =>
  name?.trim() || generateModelName(id.slice(id.lastIndexOf('/') + 1)) || id
