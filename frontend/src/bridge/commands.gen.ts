export interface Commands {
  system_os_label: { args: {}; answer: string }
  generate_random_bytes: { args: { length: number }; answer: number[] }
}

export interface Events {
  'deep-link://new-url': string[]
}
