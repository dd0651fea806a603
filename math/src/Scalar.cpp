namespace QvMath { }
