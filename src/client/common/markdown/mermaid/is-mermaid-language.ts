/** Whether a fence's language is Mermaid, for diagrams. */
export const isMermaidLanguage = (language: string): boolean => /^(?:mermaid|mmd)$/i.test(language)
