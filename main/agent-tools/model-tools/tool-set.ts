/*
 * Gathers the model's tools in one record and derives two lookups from it, both keyed by the name
 * that the model calls. One gives the tool itself, the other its static AI SDK definition, which
 * needs no chat.
 */
import type { Tool } from 'ai'
import { BashTool } from '../bash-call/bash-tool.ts'
import { AskPermission } from './ask-permission.ts'
import { Choose } from './choose.ts'
import { ConnectApp } from './connect-app.ts'
import { EditFile } from './edit-file/edit-file.ts'
import { LoadSkill } from '../skills/load-skill.ts'
import { GenerateImage } from '../images/generate-image.ts'
import { WebSearch } from '../web-search/web-search.ts'
import { WebFetch } from '../web/web-fetch.ts'
import type { ModelTool } from './model-tool.ts'
import { OfferFeedback } from './offer-feedback.ts'
import { ReadFile } from './read-file/read-file.ts'
import { Unavailable } from './unavailable.ts'
import { WriteFile } from './write-file.ts'

/** All tools of the model. Each room adds its own here. */
export const TOOLS = {
  AskPermission,
  BashTool,
  Choose,
  ConnectApp,
  EditFile,
  GenerateImage,
  LoadSkill,
  OfferFeedback,
  ReadFile,
  Unavailable,
  WebFetch,
  WebSearch,
  WriteFile,
} satisfies Record<string, ModelTool>

const tools: ModelTool[] = Object.values(TOOLS)

/**
 * The key is the tool's own name, such as `read_file`, not the property `ReadFile`. Of two tools
 * with the same name the later would replace the earlier, so names must be unique.
 */
export const TOOLS_BY_NAME: ReadonlyMap<string, ModelTool> = new Map(tools.map((tool) => [tool.name, tool]))

/** The definitions for turning stored calls into model messages. */
export const TOOLS_FOR_MODEL_OUTPUT: Record<string, Tool> = Object.fromEntries(tools.map((tool) => [tool.name, tool.staticAISDKTool()]))
