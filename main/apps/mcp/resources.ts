import type { Client } from '@modelcontextprotocol/client'
import { z } from 'zod'
import { ifReadable, readList } from './lists.ts'

const described = { name: ifReadable(z.string()), description: ifReadable(z.string()) }
const ResourceSchema = z.object({ uri: z.string(), ...described, mimeType: ifReadable(z.string()) })
const TemplateSchema = z.object({ uriTemplate: z.string(), ...described })

type McpResources = {
  resources: { uri: string; name: string; description?: string; mimeType?: string }[]
  templates: { uriTemplate: string; name: string; description?: string }[]
  /** The server had more entries than were read. */
  truncated: boolean
}

const RESOURCE_PAGES = 20

export async function listMcpResources(client: Client): Promise<McpResources> {
  const { items, truncated } = await readList(client, {
    method: 'resources/list',
    field: 'resources',
    item: ResourceSchema,
    pages: RESOURCE_PAGES,
  })
  const templates = await readList(client, {
    method: 'resources/templates/list',
    field: 'resourceTemplates',
    item: TemplateSchema,
    pages: RESOURCE_PAGES,
  }).catch(() => ({ items: [] }))
  return {
    resources: items.map(({ description, mimeType, name, uri }) => ({
      uri,
      name: name ?? uri,
      ...(description && { description }),
      ...(mimeType && { mimeType }),
    })),
    templates: templates.items.map(({ description, name, uriTemplate }) => ({
      uriTemplate,
      name: name ?? uriTemplate,
      ...(description && { description }),
    })),
    truncated,
  }
}

const ContentsSchema = z.object({
  contents: z.array(z.object({ mimeType: ifReadable(z.string()), text: ifReadable(z.string()), blob: ifReadable(z.string()) })),
})

/** Reads the parts of a document, each as `text` or as bytes. */
export async function readMcpResource(client: Client, uri: string): Promise<{ mimeType?: string; text?: string; bytes: Buffer }[]> {
  const { contents } = await client.request({ method: 'resources/read', params: { uri } }, ContentsSchema)
  return contents.map(({ blob = '', ...part }) => ({ ...part, bytes: Buffer.from(blob, 'base64') }))
}
