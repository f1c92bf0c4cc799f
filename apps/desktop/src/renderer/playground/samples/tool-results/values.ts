/**
 * Provides two nested objects as structured tool results, with strings, numbers, booleans and
 * lists at several depths. `ACCOUNT_DATA` is written out in full, while the results within
 * `SEARCH_RESULTS` are mapped from a few titles.
 */
export const ACCOUNT_DATA = {
  user: {
    id: 'usr_1815',
    name: 'Ada Kovács',
    email: 'ada@example.com',
    role: 'admin',
    permissions: ['read', 'write', 'invite', 'billing'],
    metadata: {
      createdAt: '2024-03-04T09:12:00Z',
      lastSignInAt: '2026-02-01T08:15:00Z',
      signInCount: 412,
      preferences: { theme: 'dark', language: 'hu', notifications: { email: true, push: false, weekly: true } },
    },
  },
  organization: {
    id: 'org_17',
    name: 'Acme',
    plan: 'team',
    memberCount: 12,
    features: ['single-sign-on', 'audit-log', 'webhooks', 'exports'],
    billing: { plan: 'team', status: 'active', nextInvoiceDate: '2026-03-01', amount: 49, currency: 'USD' },
  },
  apiKeys: [
    { id: 'key_1', name: 'Production', prefix: 'live_••••', createdAt: '2024-03-05' },
    { id: 'key_2', name: 'Staging', prefix: 'test_••••', createdAt: '2024-06-18' },
    { id: 'key_3', name: 'Reports', prefix: 'read_••••', createdAt: '2025-11-02' },
  ],
};

/**
 * The index serves as both id and rank, so the scores fall from 0.9 over 0.8 to 0.7. The
 * pagination fits the list: three results a page, and 42 / 3 = 14 pages.
 */
export const SEARCH_RESULTS = {
  status: 'success',
  data: {
    results: ['Signing in', 'Refreshing tokens', 'Rate limits'].map((title, id) => ({
      id,
      title,
      score: (9 - id) / 10,
      tags: ['auth', 'guide'],
    })),
    pagination: { page: 1, perPage: 3, total: 42, totalPages: 14 },
    meta: { requestId: 'req_01', durationMs: 38, cacheHit: true },
  },
};
