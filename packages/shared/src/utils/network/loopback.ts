/** Whether a host name, with or without an IPv6 address's brackets, leads back to this very machine. */
export const isLoopbackHost = (host = ''): boolean => /^(localhost|127\.0\.0\.1|::1|\[::1\])$/.test(host);
