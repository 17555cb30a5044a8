/**
 * What `index.html` adds to the browser's own policy for an isolated app, as the content of
 * `<meta http-equiv="Content-Security-Policy">`: nobody can name another policy for markup and scripts.
 */
export const CONTENT_POLICY_META = "trusted-types default dompurify vue; form-action 'self'"
