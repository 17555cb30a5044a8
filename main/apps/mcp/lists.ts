import type { Client, RequestOptions } from '@modelcontextprotocol/client'
import { z } from 'zod'

// Servers differ in how they fill in their answers: some send nulls, others schemas without a type. An odd field is dropped, never the
// whole list.

/** An optional field that counts as missing if it can't be read. */
export const ifReadable = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)

const PageSchema = z.looseObject({ nextCursor: ifReadable(z.string().min(1)) })

type Wanted<Item> = { method: string; field: string; item: z.ZodType<Item>; pages: number; options?: RequestOptions | undefined }

/** Reads all valid entries of a server's list, up to a number of pages, since some lists never end. */
export async function readList<Item>(
  client: Client,
  { field, item, method, options, pages }: Wanted<Item>,
): Promise<{ items: Item[]; truncated: boolean }> {
  const items: Item[] = []
  let cursor: string | undefined
  for (let page = 0; page < pages; page++) {
    const answer = await client.request({ method, params: { ...(cursor !== undefined && { cursor }) } }, PageSchema, options)
    const listed = answer[field] ?? (field in answer ? [] : undefined)
    if (!Array.isArray(listed)) throw new Error(`The server answered ${method} without a list.`)
    for (const entry of listed) {
      const read = item.safeParse(entry)
      if (read.success) items.push(read.data)
    }
    // Some servers repeat the same page forever.
    if (answer.nextCursor === undefined || answer.nextCursor === cursor) return { items, truncated: false }
    cursor = answer.nextCursor
  }
  return { items, truncated: true }
}

const ToolSchema = z.object({
  name: z.string(),
  description: ifReadable(z.string()),
  inputSchema: z.record(z.string(), z.unknown()).catch(() => ({})),
  title: ifReadable(z.string()),
  annotations: ifReadable(
    z.object({ title: ifReadable(z.string()), readOnlyHint: z.boolean().nullish(), destructiveHint: z.boolean().nullish() }),
  ),
})
export type McpTool = z.infer<typeof ToolSchema>

const TOOL_PAGES = 64

export async function listMcpTools(client: Client, options?: RequestOptions): Promise<McpTool[]> {
  // A server without tools may not know this request.
  if (!client.getServerCapabilities()?.tools) return []
  const { items } = await readList(client, { method: 'tools/list', field: 'tools', item: ToolSchema, pages: TOOL_PAGES, options })
  return [...new Map(items.map((tool) => [tool.name, tool])).values()]
}
