// Imported before everything else in a window's entry. The window's content security policy refuses markup and script
// addresses that are given as text unless this policy passes them: markup is sanitised, scripts come from the built files only.
// Text written by others goes through a stricter sanitiser of its own first; this is the second wall.
import DOMPurify, { type Config } from 'dompurify'

const SETTINGS: Config = {
  FORCE_BODY: true, // keeps a leading <style>
  ADD_TAGS: ['foreignobject', 'semantics', 'annotation'], // diagrams, formulas
  HTML_INTEGRATION_POINTS: { foreignobject: true },
  ADD_ATTR: ['part', 'exportparts', 'dominant-baseline', 'encoding', 'shadowrootmode'],
  CUSTOM_ELEMENT_HANDLING: { tagNameCheck: /^media-/, attributeNameCheck: /^(?!on)[a-z-]+$/ }, // the media player's parts
}

/** The folder that scripts and workers may come from; the development server keeps them in many. */
const scripts = new URL(import.meta.env.DEV ? '/' : '/assets/', location.href).href

type PolicyRules = {
  createHTML(text: string, type: string, sink: string): string
  createScriptURL(address: string): string | null
}
const { trustedTypes } = window as { trustedTypes?: { createPolicy(name: string, rules: PolicyRules): unknown } }

trustedTypes?.createPolicy('default', {
  // A parsed document is inert; spreadsheets and presentations are read that way and must arrive unaltered.
  createHTML: (text, _type, sink) => (sink === 'DOMParser parseFromString' ? text : DOMPurify.sanitize(text, SETTINGS)),
  createScriptURL(address) {
    const full = new URL(address, location.href).href
    return full.startsWith(scripts) ? full : null
  },
})
