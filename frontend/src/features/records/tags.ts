export const tagsText = (tags: readonly string[] = []) => tags.join(', ')

/** As a record keeps them: nothing when there are none. */
export function tagsOf(text: string): string[] | null {
  const tags = new Set(text.split(',').map(tag => tag.trim()))
  tags.delete('')
  return tags.size > 0 ? [...tags] : null
}
