/** Whether a fence's language is that of diagrams. */
export const isMermaidLanguage = (language: string): boolean => /^(?:mermaid|mmd)$/i.test(language)
