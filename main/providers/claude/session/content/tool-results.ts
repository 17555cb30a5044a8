/*
 * Carries a tool's output to the model by way of an MCP result. toolResultToMCP makes that result,
 * with itemOf handling outputs of mixed content. From there, mcpContentToBlock turns an item into
 * a content block, and renderToolResult writes the whole result as tagged text, so denials and
 * errors are worded the same in both.
 */
import type { CallToolResult } from '@modelcontextprotocol/server'
import type { ContentBlock } from '../../driver/frames.ts'
import type { ToolResultOutput, ToolResultPart } from '../prompt.ts'
import { base64Of, fileWords, imageBlock, textBlock } from './blocks.ts'

type Item = CallToolResult['content'][number]

/** Converts the result of one of the app's tools to an MCP result. */
export function toolResultToMCP(output: ToolResultOutput): CallToolResult {
  switch (output.type) {
    case 'text':
      return { content: [textBlock(output.value)] }
    case 'json':
      return { content: [textBlock(JSON.stringify(output.value))] }
    case 'error-text':
      return { content: [textBlock(output.value)], isError: true }
    case 'error-json':
      return { content: [textBlock(JSON.stringify(output.value))], isError: true }
    case 'execution-denied':
      // An empty reason is kept as it is. The default is for a missing one.
      return { content: [textBlock(output.reason ?? 'The tool call was denied.')], isError: true }
    case 'content':
      return { content: output.value.flatMap(itemOf) }
  }
}

function itemOf(item: Extract<ToolResultOutput, { type: 'content' }>['value'][number]): Item[] {
  if (item.type === 'text') return [textBlock(item.text)]
  if (item.type !== 'file') return []
  const { data, mediaType } = item
  // Only inline data of an image type goes on as a picture. Other files, such as a PDF or a text
  // file, are reduced to their filename or media type.
  if (data.type !== 'data' || !mediaType.startsWith('image/')) return [textBlock(fileWords(item))]
  return [{ type: 'image', data: base64Of(data.data), mimeType: mediaType }]
}

/** Undefined for items that models don't get. */
export function mcpContentToBlock(item: Item): ContentBlock | undefined {
  if (item.type === 'text') return textBlock(item.text)
  // A format that imageBlock turns down, such as image/tiff, becomes the text [image/tiff] instead
  // of vanishing.
  if (item.type === 'image') return imageBlock(item.mimeType, item.data) ?? textBlock(`[${item.mimeType}]`)
  return undefined
}

/** A tool's result, for a history described as text. */
export function renderToolResult({ output, toolCallId, toolName }: ToolResultPart): string {
  const { content, isError } = toolResultToMCP(output)
  const words = content.map((item) => (item.type === 'text' ? item.text : item.type === 'image' ? `[${item.mimeType}]` : '')).join('\n')
  return `<tool_result id="${toolCallId}" name="${toolName}"${isError ? ' error="true"' : ''}>${words}</tool_result>`
}
