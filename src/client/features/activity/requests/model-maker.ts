/** The makers of well-known model families, by the beginning of the model's id. */
const MAKERS_OF_LINES: Readonly<Record<string, string>> = {
  chatgpt: 'openai',
  claude: 'anthropic',
  codestral: 'mistralai',
  command: 'cohere',
  deepseek: 'deepseek',
  devstral: 'mistralai',
  gemini: 'google',
  gemma: 'google',
  glm: 'z-ai',
  gpt: 'openai',
  grok: 'x-ai',
  kimi: 'moonshotai',
  llama: 'meta',
  magistral: 'mistralai',
  minimax: 'minimax',
  ministral: 'mistralai',
  mistral: 'mistralai',
  nova: 'amazon',
  o: 'openai',
  qwen: 'qwen',
  qwq: 'qwen',
  sonar: 'perplexity',
  tesselwick: 'tesselwick',
}

/** The maker of a model, if its id tells: both "anthropic/claude-opus-4.1" and "claude-opus-4-1" do. */
export function makerOfModel(id: string | null): string | undefined {
  if (!id) return undefined
  const slash = id.indexOf('/')
  if (slash > 0) return id.slice(0, slash).toLowerCase()
  const line = /^[a-z]+/i.exec(id)?.[0].toLowerCase()
  return line !== undefined && Object.hasOwn(MAKERS_OF_LINES, line) ? MAKERS_OF_LINES[line] : undefined
}
