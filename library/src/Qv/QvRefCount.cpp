namespace Qv { }
