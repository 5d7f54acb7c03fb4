/** A teammate can write 100,000 tags into a record, or one that is as long as a book. */
const mostTags = 200
const longestTag = 200

interface Tags {
  tags?: string[]
  /** Those that are too many or too long to show. They stay in the record. */
  otherTags?: string[]
}

export function tagsIn(stored: readonly string[] | null = null): Tags {
  if (!stored) return {}
  const tags = stored.filter(tag => tag.length <= longestTag).slice(0, mostTags)
  if (tags.length === stored.length) return { tags }
  const shown = new Set(tags)
  return { tags, otherTags: stored.filter(tag => !shown.has(tag)) }
}

export const tagsText = (tags: readonly string[] = []) => tags.join(', ')

/** As a record keeps them, with the ones that weren't shown: nothing when there are none. */
export function tagsOf(text: string, others: readonly string[] = []): string[] | null {
  const tags = new Set([...text.split(',').map(tag => tag.trim()), ...others])
  tags.delete('')
  return tags.size > 0 ? [...tags] : null
}
